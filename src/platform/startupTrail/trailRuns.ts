import { attempt } from '@/utils/attempt';
import type { StartupTrail } from './startupTrail.types';

/** The synchronous files of one folder, by their names. Any of it may throw. */
export interface TrailFiles {
  names(): string[];
  read(name: string): string;
  /** Replaces the whole file. */
  write(name: string, text: string): void;
  append(name: string, text: string): void;
  remove(name: string): void;
}

/** This run and the one before it: every start reads what is kept. */
const KEPT_RUNS = 2;
const KEPT_LINES = 300;
const ENDING = '.jsonl';

const fileOf = (run: number) => `${run}${ENDING}`;
const entryOf = (line: string) => `${JSON.stringify(line)}\n`;

/** One file a run, one JSON text a line; what was appended stays when the process dies right after. */
export function createTrail(files: TrailFiles): StartupTrail {
  let current = 0;
  let written = 0;

  const runs = () =>
    files
      .names()
      .filter((name) => name.endsWith(ENDING))
      .map((name) => Number.parseInt(name, 10))
      .sort((a, b) => a - b);
  /** A phone that died or was full while it wrote leaves a torn line, which must not cost the others. */
  const linesOf = (run: number) =>
    files
      .read(fileOf(run))
      .split('\n')
      .flatMap((entry) => attempt(() => JSON.parse(entry) as string) ?? []);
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
      files.write(fileOf(current), '');
      for (const run of kept.slice(0, 1 - KEPT_RUNS)) files.remove(fileOf(run));
    });

  return {
    beginRun,
    append: (line) =>
      quietly(() => {
        if (current === 0) beginRun();
        files.append(fileOf(current), entryOf(line));
        written += 1;
        if (written < 2 * KEPT_LINES) return;
        files.write(fileOf(current), linesOf(current).slice(-KEPT_LINES).map(entryOf).join(''));
        written = KEPT_LINES;
      }),
    previousRuns: () =>
      runs()
        .filter((run) => run !== current)
        .map(linesOf),
  };
}
