import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { StartupTrail } from '../startupTrail.types';
import { writeFileAtomically } from './atomicWrite';

const KEPT_RUNS = 5;
const KEPT_LINES = 300;

/** One file a run, one JSON text a line; what was appended stays when the process dies right after. */
export function createTrailFolder(folder: () => string): StartupTrail {
  let current = 0;
  let written = 0;

  const pathOf = (run: number) => join(folder(), `${run}.jsonl`);
  const runs = () => {
    mkdirSync(folder(), { recursive: true });
    return readdirSync(folder())
      .filter((name) => name.endsWith('.jsonl'))
      .map((name) => Number.parseInt(name, 10))
      .sort((a, b) => a - b);
  };
  const linesOf = (run: number) =>
    readFileSync(pathOf(run), 'utf8')
      .split('\n')
      .filter(Boolean)
      .map((line) => JSON.parse(line) as string);
  const quietly = (write: () => void) => {
    try {
      write();
    } catch {
      // A phone without room for its trail must start all the same.
    }
  };
  const beginRun = () =>
    quietly(() => {
      const kept = runs();
      current = (kept.at(-1) ?? 0) + 1;
      written = 0;
      writeFileAtomically(pathOf(current), '');
      for (const run of kept.slice(0, 1 - KEPT_RUNS)) rmSync(pathOf(run));
    });

  return {
    beginRun,
    append: (line) =>
      quietly(() => {
        if (current === 0) beginRun();
        appendFileSync(pathOf(current), `${JSON.stringify(line)}\n`);
        written += 1;
        if (written < 2 * KEPT_LINES) return;
        const latest = linesOf(current).slice(-KEPT_LINES);
        writeFileAtomically(pathOf(current), latest.map((kept) => `${JSON.stringify(kept)}\n`).join(''));
        written = KEPT_LINES;
      }),
    previousRuns: () =>
      runs()
        .filter((run) => run !== current)
        .map(linesOf),
  };
}
