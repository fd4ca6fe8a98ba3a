/*
 * Drives the trail over real files, where each createTrailFolder call plays a newly started
 * process that shares only the folder with the earlier ones.
 */
import { appendFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { phonePath } from '../node/phoneFolder';
import { createTrailFolder } from '../node/trailFolder';

const folder = () => phonePath('trail');

test('each process finds the run before its own, cut to its latest lines', () => {
  for (let run = 1; run <= 3; run += 1) {
    const trail = createTrailFolder(folder);
    trail.beginRun();
    // The line break inside the text shows that JSON keeps an entry on one file line. The 600th
    // append cuts the file to 300 lines, and 100 more make 400.
    for (let line = 1; line <= 700; line += 1) trail.append(`run ${run}\nline ${line}`);
  }
  const trail = createTrailFolder(folder);
  trail.beginRun();
  const previous = trail.previousRuns();
  expect(previous.map((lines) => lines.at(-1))).toEqual(['run 3\nline 700']);
  expect(previous[0]!.length).toBeLessThan(600);
});

test('a line that was torn by the death of the phone costs no other', () => {
  const trail = createTrailFolder(folder);
  trail.beginRun();
  trail.append('whole');
  // Unclosed JSON without a line end, as a write cut short leaves it.
  appendFileSync(join(folder(), readdirSync(folder()).sort().at(-1)!), '"torn');
  // This trail has begun no run, so the dead process's file still counts as previous.
  expect(createTrailFolder(folder).previousRuns().at(-1)).toEqual(['whole']);
});

test('a phone that cannot keep the trail goes on', () => {
  const trail = createTrailFolder(() => __filename);
  expect(() => {
    trail.beginRun();
    trail.append('line');
  }).not.toThrow();
});
