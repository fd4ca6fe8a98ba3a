/*
 * Turns a plaintext database into an encrypted one by copying, comparing and then swapping files,
 * and settles a swap that an earlier run left half done. The data goes from the source into the
 * pending file, is compared by snapshot, and reaches the primary path only by a move. The source
 * waits under the backup name meanwhile, so the files present tell recovery how far the swap got.
 */
import type { FileStore } from '#platform/files';
import type { SqliteConnection } from '#platform/sqlite';
import { closeQuietly, type DatabaseConnections, requireSound } from './connections';
import { deleteFileSet, type EncryptedDatabasePaths, toFileUri } from './databaseFiles';
import { asEncryptionError, MobileAgentV1EncryptionError } from './errors';
import { snapshotsMatch, takeSnapshot } from './snapshot';

/**
 * Puts an encrypted copy in the place of a plaintext database. The source is never deleted here: from the first move on
 * it lives under the backup name until the caller has initialised the copy.
 */
export async function encryptDatabase(
  source: SqliteConnection,
  paths: EncryptedDatabasePaths,
  key: string,
  connections: DatabaseConnections,
  files: FileStore,
): Promise<SqliteConnection> {
  try {
    // The swap moves only the main file, so whatever still sits in the write-ahead log has to be
    // written into it first.
    await source.exec('PRAGMA wal_checkpoint(TRUNCATE)');
    await source.exec('PRAGMA journal_mode = DELETE');
    await requireSound(source);
    const original = await takeSnapshot(source);

    await deleteFileSet(files, paths.pendingPath);
    await exportEncrypted(source, paths.pendingPath, key, original.userVersion);
    // Closed before its file is moved. If a later step fails, the catch closes it a second time,
    // and closeQuietly swallows a complaint about that.
    await source.close();

    const { db: copy } = await connections.openEncrypted(paths.pendingName, key);
    try {
      // Read through a new connection that had to unlock the file with the key, so the comparison
      // judges the file as later openings will find it.
      if (!snapshotsMatch(original, await takeSnapshot(copy))) {
        throw new MobileAgentV1EncryptionError(
          'migration_verification_failed',
          'Encrypted Mobile Agent copy does not match the plaintext source',
        );
      }
      await copy.exec('PRAGMA journal_mode = DELETE');
    } finally {
      await copy.close();
    }

    await swapIntoPlace(files, paths);
    return (await connections.openEncrypted(paths.primaryName, key)).db;
  } catch (error) {
    await closeQuietly(source);
    throw asEncryptionError(
      error,
      'migration_verification_failed',
      'Mobile Agent plaintext-to-encrypted migration failed without deleting the source',
    );
  }
}

async function exportEncrypted(source: SqliteConnection, path: string, key: string, version: number): Promise<void> {
  await source.attach(path, 'encrypted', key);
  try {
    // In one transaction: otherwise every table and index of the copy waits for the disk by itself.
    await source.exec('BEGIN');
    await source.exportInto('encrypted');
    await source.exec('COMMIT');
    await source.exec(`PRAGMA encrypted.user_version = ${Math.max(0, Math.trunc(version))}`);
    await source.exec('PRAGMA encrypted.journal_mode = DELETE');
  } finally {
    // A failed detach is swallowed, or it would replace the error that led here.
    await source.exec('DETACH DATABASE encrypted').catch(() => undefined);
  }
}

async function swapIntoPlace(files: FileStore, paths: EncryptedDatabasePaths): Promise<void> {
  const [primary, pending, backup] = [paths.primaryPath, paths.pendingPath, paths.backupPath].map(toFileUri);
  // SQLite finds a log by its name: one left by the source would be taken for that of the
  // encrypted file.
  await files.remove(`${primary}-wal`);
  await files.remove(`${primary}-shm`);
  if (await files.exists(backup)) {
    throw new MobileAgentV1EncryptionError(
      'migration_recovery_ambiguous',
      'A previous plaintext backup still exists; refusing to overwrite it',
    );
  }
  // From here until the next move there is no primary file. A process that dies in between leaves
  // backup and pending, the state that recoverInterruptedSwap settles.
  await files.move(primary, backup);
  try {
    await files.move(pending, primary);
  } catch (error) {
    // The source returns only if the primary place is still empty. If that move fails too, the
    // backup stays for the recovery at the next opening.
    if (!(await files.exists(primary))) await files.move(backup, primary).catch(() => undefined);
    throw new MobileAgentV1EncryptionError(
      'migration_swap_failed',
      'Could not atomically activate the encrypted Mobile Agent database',
      error,
    );
  }
}

/** Finishes or undoes a swap that was cut short between its two moves. */
export async function recoverInterruptedSwap(
  paths: EncryptedDatabasePaths,
  key: string | null,
  connections: DatabaseConnections,
  files: FileStore,
): Promise<void> {
  const [primary, pending, backup] = [paths.primaryPath, paths.pendingPath, paths.backupPath].map(toFileUri);
  // A backup beside a primary is the normal state until the caller confirms.
  if (await files.exists(primary)) return;
  const hasBackup = await files.exists(backup);
  const hasPending = await files.exists(pending);
  if (!hasBackup && !hasPending) return;

  if (!hasBackup) {
    throw new MobileAgentV1EncryptionError(
      'migration_recovery_ambiguous',
      'An incomplete encrypted Mobile Agent sidecar exists without its source backup',
    );
  }
  // Promotion leaves the backup where it is, as an undisturbed swap does. Without a key or a
  // matching copy, the source goes back and the copy is deleted.
  if (hasPending && key !== null && (await copyIsComplete(paths, key, connections))) {
    await files.move(pending, primary);
    return;
  }
  await deleteFileSet(files, paths.pendingPath);
  await files.move(backup, primary);
}

async function copyIsComplete(
  paths: EncryptedDatabasePaths,
  key: string,
  connections: DatabaseConnections,
): Promise<boolean> {
  const source = (await connections.probePlaintext(paths.backupName, paths.backupPath))?.db;
  const copy = await connections.probeEncrypted(paths.pendingName, key);
  try {
    if (!source || !copy) return false;
    const [original, copied] = await Promise.all([takeSnapshot(source), takeSnapshot(copy)]);
    return snapshotsMatch(original, copied);
  } finally {
    if (source) await closeQuietly(source);
    if (copy) await closeQuietly(copy);
  }
}
