import { files } from '#platform/files';
import { timedId } from './ids';

/** Under the documents directory. */
export const DIAGNOSTICS_DIRECTORY = 'diagnostics/';

export interface ChunkBounds {
  maxChunks: number;
  maxLines: number;
}

/** Of each log that is kept in chunks. */
export const LOG_BOUNDS: ChunkBounds = { maxChunks: 20, maxLines: 400 };

/** Sorts before every chunk's name, and so counts as the oldest: a prefix must begin with a letter after "c". */
const COMPACTED = 'compacted.jsonl';
const CHUNK_SUFFIX = '.jsonl';
/** What a killed write leaves behind. */
const UNFINISHED_SUFFIX = '.part';

export function buildChunkFileName(prefix: string, now?: number): string {
  return timedId(prefix, now) + CHUNK_SUFFIX;
}

/** Never rejects: the write that follows tells whether the directory is there. */
export async function ensureDiagnosticsDirectory(directory: string): Promise<void> {
  const isThere = await files.exists(directory).catch(() => false);
  if (!isThere) await files.makeDirectory(directory).catch(() => undefined);
}

const asText = (lines: readonly string[]) => lines.map((line) => `${line}\n`).join('');

/** Writes the lines as a file of their own and answers where; null without lines. Rejects when they cannot be written. */
export async function appendChunkFile(
  directory: string,
  prefix: string,
  lines: readonly string[],
): Promise<string | null> {
  if (lines.length === 0) return null;
  await ensureDiagnosticsDirectory(directory);
  const uri = directory + buildChunkFileName(prefix);
  await files.writeText(uri, asText(lines));
  return uri;
}

const newestFirst = (names: readonly string[]) =>
  names
    .filter((name) => name.endsWith(CHUNK_SUFFIX))
    .sort()
    .reverse();

/** The newest lines of the files, oldest first. */
async function collectLines(
  names: readonly string[],
  limit: number,
  read: (name: string) => Promise<string>,
): Promise<string[]> {
  let collected: string[] = [];
  for (const name of names) {
    const lines = (await read(name))
      .split('\n')
      .map((line) => line.trim())
      .filter(Boolean);
    // A kill between the folding of chunks and their removal leaves their lines in both files.
    const folded = new Set(name === COMPACTED ? lines : []);
    collected = [...lines, ...collected.filter((line) => !folded.has(line))];
    if (collected.length > limit) break;
  }
  return collected.slice(-limit);
}

/** Never rejects. A chunk that cannot be read is left out. */
export async function readNewestChunkLines(directory: string, limit: number): Promise<string[]> {
  try {
    if (!files.documentsDirectory() || !(await files.exists(directory))) return [];
    const names = newestFirst(await files.list(directory));
    return await collectLines(names, Math.max(1, limit), (name) => files.readText(directory + name).catch(() => ''));
  } catch {
    return [];
  }
}

async function removeAll(directory: string, names: readonly string[]): Promise<void> {
  await Promise.all(names.map((name) => files.remove(directory + name).catch(() => undefined)));
}

/**
 * Folds the newest lines into one file and removes the others. Never rejects. Nothing is removed before all that is to
 * stay has been read: a file that cannot be read may still hold its lines.
 */
export async function pruneChunkDirectory(directory: string, { maxChunks, maxLines }: ChunkBounds): Promise<void> {
  try {
    if (!files.documentsDirectory() || !(await files.exists(directory))) return;
    const all = await files.list(directory);
    const names = newestFirst(all);
    const kept = names.slice(0, maxChunks);
    const lines = await collectLines(kept, maxLines, (name) => files.readText(directory + name));
    const unfinished = all.filter((name) => name.endsWith(UNFINISHED_SUFFIX));
    await removeAll(directory, [...names.slice(maxChunks), ...unfinished]);
    if (lines.length === 0) return;
    await files.writeText(directory + COMPACTED, asText(lines));
    await removeAll(
      directory,
      kept.filter((name) => name !== COMPACTED),
    );
  } catch {
    // The next prune finds the same files, and more.
  }
}
