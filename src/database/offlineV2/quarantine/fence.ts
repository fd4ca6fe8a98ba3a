import type { FileStore } from '#platform/files';
import { toFileUri } from '../../encryptedDatabaseOpener/databaseFiles';

/** Records the moving aside of a damaged ledger, so that no open proceeds while it is half done. */
export interface QuarantineFence {
  version: 1;
  databasePath: string;
  quarantinePath: string;
  /** "incomplete" while files move, "relocated" once they did, "recovered" after the salvage. */
  status: 'incomplete' | 'relocated' | 'recovered';
}

/** The ledger last: as long as it stands in its place, everything can still be put back. */
const SUFFIXES = ['-wal', '-shm', '-journal', ''];

function quarantineIncomplete(cause?: unknown): Error {
  return new Error('offline_v2_quarantine_incomplete', cause === undefined ? undefined : { cause });
}

function fenceUri(databasePath: string): string {
  return toFileUri(`${databasePath}.quarantine.json`);
}

/** The members have a fixed order, whatever record they come from. */
export async function writeQuarantineFence(files: FileStore, fence: QuarantineFence): Promise<void> {
  const { databasePath, quarantinePath, status } = fence;
  await files.writeText(fenceUri(databasePath), JSON.stringify({ version: 1, databasePath, quarantinePath, status }));
}

/** Null when no quarantine was ever recorded. Anything but a finished move stops the caller. */
export async function readQuarantineFence(
  files: FileStore,
  databasePath: string | null | undefined,
): Promise<QuarantineFence | null> {
  try {
    const fence = await readRecordedFence(files, databasePath);
    if (fence?.status === 'incomplete') throw quarantineIncomplete();
    if (fence?.status === 'relocated' && !(await files.exists(toFileUri(fence.quarantinePath)))) {
      throw quarantineIncomplete();
    }
    return fence;
  } catch (error) {
    throw quarantineIncomplete(error);
  }
}

/**
 * For a process that died among the few moves, or could not put them back: with nothing moved the quarantine never began,
 * otherwise the rest follows. Files that fit neither are left alone, and the fence goes on refusing.
 */
export async function finishInterruptedQuarantine(files: FileStore, databasePath: string | null): Promise<void> {
  const fence = await readRecordedFence(files, databasePath).catch(() => null);
  if (fence?.status !== 'incomplete') return;
  const { databasePath: home, quarantinePath: target } = fence;
  const [left, moved] = [await filesPresent(files, home), await filesPresent(files, target)];
  if (moved.length === 0 && left.includes('')) {
    await files.remove(fenceUri(home));
    return;
  }
  const isWhole = left.includes('') !== moved.includes('') && !left.some((suffix) => moved.includes(suffix));
  if (!isWhole) return;
  try {
    for (const suffix of left) await files.move(toFileUri(home + suffix), toFileUri(target + suffix));
    await writeQuarantineFence(files, { ...fence, status: 'relocated' });
  } catch (error) {
    throw quarantineIncomplete(error);
  }
}

async function readRecordedFence(
  files: FileStore,
  databasePath: string | null | undefined,
): Promise<QuarantineFence | null> {
  if (!databasePath || !(await files.exists(fenceUri(databasePath)))) return null;
  return parseFence(await files.readText(fenceUri(databasePath)), databasePath);
}

function parseFence(text: string, databasePath: string): QuarantineFence {
  const fence = JSON.parse(text) as QuarantineFence;
  const prefix = `${fence.databasePath}.corrupt.`;
  const isSound =
    fence.version === 1 &&
    besideDatabase(fence.databasePath, databasePath) === databasePath &&
    fence.quarantinePath.startsWith(prefix) &&
    /^\d+$/.test(fence.quarantinePath.slice(prefix.length)) &&
    ['incomplete', 'relocated', 'recovered'].includes(fence.status);
  if (!isSound) throw quarantineIncomplete();
  return { ...fence, databasePath, quarantinePath: besideDatabase(fence.quarantinePath, databasePath) };
}

/** An iPhone moves the ledger's folder at an update, and the stored paths stay: only their file names hold. */
export function besideDatabase(storedPath: string, databasePath: string): string {
  const nameStart = (path: string) => path.lastIndexOf('/') + 1;
  return databasePath.slice(0, nameStart(databasePath)) + storedPath.slice(nameStart(storedPath));
}

async function filesPresent(files: FileStore, path: string): Promise<string[]> {
  const present: string[] = [];
  for (const suffix of SUFFIXES) {
    if (await files.exists(toFileUri(path + suffix))) present.push(suffix);
  }
  return present;
}

/** Moves the ledger with its companions to a free name beside it. A move that fails puts the others back. */
export async function moveToQuarantine(files: FileStore, databasePath: string, now: number): Promise<QuarantineFence> {
  const moved: string[] = [];
  let quarantinePath: string | null = null;
  const move = (suffix: string, from: string, to: string) =>
    files.move(toFileUri(from + suffix), toFileUri(to + suffix));
  try {
    const present = await filesPresent(files, databasePath);
    if (!present.includes('')) throw new Error('No database file');
    quarantinePath = await chooseFreePath(files, `${databasePath}.corrupt.`, now);
    const fence = { version: 1, databasePath, quarantinePath } as const;
    await writeQuarantineFence(files, { ...fence, status: 'incomplete' });
    for (const suffix of present) {
      await move(suffix, databasePath, quarantinePath);
      moved.push(suffix);
    }
    await writeQuarantineFence(files, { ...fence, status: 'relocated' });
    return { ...fence, status: 'relocated' };
  } catch (error) {
    for (const suffix of moved.reverse()) {
      await move(suffix, quarantinePath!, databasePath).catch(() => undefined);
    }
    throw quarantineIncomplete(error);
  }
}

async function chooseFreePath(files: FileStore, prefix: string, now: number): Promise<string> {
  for (let time = now; time < now + 100; time += 1) {
    if ((await filesPresent(files, prefix + time)).length === 0) return prefix + time;
  }
  throw new Error('No free quarantine name');
}
