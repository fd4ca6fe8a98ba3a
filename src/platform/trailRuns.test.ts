/*
 * Exercises the trail across several simulated process starts, and with a path that cannot serve
 * as its folder.
 */
import { phonePath } from './node/phoneFolder';
import { createTrailFolder } from './node/trailFolder';

test('each process finds the last runs before its own, each cut to its latest lines', () => {
  const folder = () => phonePath('trail');
  for (let run = 1; run <= 7; run += 1) {
    const trail = createTrailFolder(folder);
    trail.beginRun();
    // Each text holds a line break, so an entry must be encoded to stay a single line of the file.
    for (let line = 1; line <= 700; line += 1) trail.append(`run ${run}\nline ${line}`);
  }
  const trail = createTrailFolder(folder);
  trail.beginRun();
  const previous = trail.previousRuns();
  expect(previous.map((lines) => lines.at(-1))).toEqual([4, 5, 6, 7].map((run) => `run ${run}\nline 700`));
  for (const lines of previous) expect(lines.length).toBeLessThan(600);
});

test('a phone that cannot keep the trail goes on', () => {
  // The path names this test file, so no folder can be opened there and both calls meet a failure.
  const trail = createTrailFolder(() => __filename);
  expect(() => {
    trail.beginRun();
    trail.append('line');
  }).not.toThrow();
});
