#!/usr/bin/env bash
# The tools say what is wrong with their input. Run as a test: tool_errors.sh FOLDER_OF_THE_TOOLS
set -u
tools=$(realpath "$1")
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
cd "$folder" || exit 1
failed=0

# says STATUS TEXT TOOL ARGUMENTS...
says() {
  local status=$1 expected=$2 tool=$3 text
  shift 3
  text=$("$tools/$tool" "$@" 2>&1)
  if [[ $? != "$status" || $text != *"$expected"* ]]; then
    echo "$tool $*: expected $status and \"$expected\", got \"$text\""
    failed=1
  fi
}

printf '1,2 3,4\n\n5,6 x\n' > bad.txt
printf '1,nan 2,2\n' > nan.txt
printf '3e38,3e38 -3e38,-3e38\n' > huge.txt
printf 'l\tsomebody\t0,0 0,200\n' > labelled.txt
: > empty.txt
printf 'to\t5\nat\t3\n' > words.txt

for tool in demo evaluate measure_feature_ranges; do
  says 0 "usage: $tool" $tool --help
  says 1 "missing.txt: No such file" $tool missing.txt
  says 1 "empty.txt has no" $tool empty.txt
done
for tool in demo evaluate; do
  says 1 "missing.so cannot be loaded: cannot open shared object file" $tool labelled.txt --library ./missing.so
  says 1 "does not export TavorineHWR" $tool labelled.txt --library libm.so.6
  says 1 "No such file" $tool labelled.txt --model missing.res
  says 1 "of another format" $tool labelled.txt --model bad.txt
done
says 1 "bad.txt, line 3: a stroke is" demo bad.txt
says 1 "nan.txt, line 1: a stroke is" demo nan.txt
says 1 "bad.txt, line 1: a sample is" evaluate bad.txt
says 1 "could not be processed" demo huge.txt
says 1 "empty.txt has no words" evaluate labelled.txt --lexicon empty.txt
says 1 "Is a directory" evaluate labelled.txt --lexicon .
says 1 "a habit needs a number" evaluate labelled.txt --habit rest=nan
says 1 "a page needs three lines" evaluate labelled.txt --habit page=400
if [[ -x $tools/train_model ]]; then
  says 1 "none of two words of the word list" train_model english words.txt made.res --pairs words.txt
  says 1 "nobody in labelled.txt wrote all ten digits" train_model numbers labelled.txt made
fi
exit $failed
