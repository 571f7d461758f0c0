// Reads the ink on standard input, one stroke a line, and prints the best text.
#include <cstdio>
#include <iostream>
#include <sstream>

#include "host/engine.h"
#include "host/error_text.h"
#include "host/resting_pen.h"
#include "tavorine/type_ids.h"

using namespace tavorine;

int main(int argc, char** argv) {
  if (argc < 3) return std::fputs("usage: read_ink LIBRARY RESOURCE... < INK\n", stderr), 2;
  host::Engine engine;
  // It returns 1 so that main can report and leave in one statement. The reason is fetched from
  // the engine only now, so no other engine call should come between the failure and this one.
  const auto fail = [&](const char* what) {
    std::fprintf(stderr, "%s: %s\n", what, host::lastErrorText(engine).c_str());
    return 1;
  };

  if (!engine.loadComponent(argv[1])) return fail(argv[1]);
  host::Object recognizer = engine.create(TypeId::FullRecognizer);
  if (!recognizer) return fail("making a recognizer");
  for (int i = 2; i < argc; i++) {
    host::Object resource = engine.loadFile(argv[i]);
    // An empty resource ends the test at once, so addResource is not called with a null object.
    if (!resource || !engine.addResource(recognizer, resource)) return fail(argv[i]);
  }

  constexpr f64 leastStep = 1;  // a hundredth of a small letter: a pen at rest trembles by less
  for (std::string line; std::getline(std::cin, line);) {
    if (line.starts_with('#')) continue;
    std::vector<host::Point<f32>> points;
    std::istringstream numbers(line);
    host::Point<f32> point;
    for (char comma; numbers >> point.x >> comma >> point.y;) points.push_back(point);
    // The loop above stops at the first failed read. At the end of the line that sets eof, as for
    // an empty line; at `1,2 x` it stops before the x, eof stays unset and the program ends.
    if (!numbers.eof()) return std::fprintf(stderr, "no row of points x,y: %s\n", line.c_str()), 1;
    points = host::withoutRests<f32>(points, leastStep);
    if (!points.empty() && !engine.input(recognizer).stroke<f32>(points)) return fail("adding a stroke");
  }

  if (!engine.run(recognizer)) return fail("reading");
  const std::vector<host::Candidate> readings = engine.candidates(recognizer);
  if (!readings.empty()) std::puts(readings[0].text.c_str());
}
