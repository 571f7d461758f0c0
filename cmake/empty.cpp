// Lets a folder that has only headers be a library like the others.
