import { attempt } from '@/utils/attempt';
import type { StartupTrail } from './startupTrail.types';

/** A synchronous file. Any of it may throw. */
export interface TrailFile {
  name: string;
  read(): string;
  /** Replaces the whole file. */
  write(text: string): void;
  append(text: string): void;
  remove(): void;
}

export interface TrailFolder {
  files(): TrailFile[];
  /** One that is not there yet. */
  newFile(name: string): TrailFile;
}

/** This run and the one before it: every start reads what is kept. */
const KEPT_RUNS = 2;
const KEPT_LINES = 300;
const ENDING = '.jsonl';

const entryOf = (line: string) => `${JSON.stringify(line)}\n`;

/** A phone that died or was full while it wrote leaves a torn line, which must not cost the others. */
const linesOf = (file: TrailFile) =>
  file
    .read()
    .split('\n')
    .flatMap((entry) => attempt(() => JSON.parse(entry) as string) ?? []);

const numberOf = ({ name }: TrailFile) => Number.parseInt(name, 10);
const runsIn = (folder: TrailFolder) =>
  folder
    .files()
    .filter(({ name }) => name.endsWith(ENDING))
    .sort((a, b) => numberOf(a) - numberOf(b));

function quietly(write: () => void): void {
  try {
    write();
  } catch {
    // A phone without room for its trail must start all the same.
  }
}

/** One file a run, one JSON text a line; what was appended stays when the process dies right after. */
export function createTrail(openFolder: () => TrailFolder): StartupTrail {
  let previous: TrailFile[] | null = null;
  let current: TrailFile | null = null;
  let written = 0;

  const begin = () => {
    const folder = openFolder();
    const runs = runsIn(folder);
    const last = runs.at(-1);
    previous = runs.slice(1 - KEPT_RUNS);
    current = folder.newFile(`${last ? numberOf(last) + 1 : 1}${ENDING}`);
    written = 0;
    current.write('');
    for (const old of runs.slice(0, 1 - KEPT_RUNS)) old.remove();
    return current;
  };

  return {
    beginRun: () => quietly(begin),
    append: (line) =>
      quietly(() => {
        const file = current ?? begin();
        file.append(entryOf(line));
        written += 1;
        if (written < 2 * KEPT_LINES) return;
        file.write(linesOf(file).slice(-KEPT_LINES).map(entryOf).join(''));
        written = KEPT_LINES;
      }),
    previousRuns: () => (previous ?? runsIn(openFolder())).map(linesOf),
  };
}
