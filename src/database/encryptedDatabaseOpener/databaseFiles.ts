import type { FileStore } from '#platform/files';
import { MobileAgentV1EncryptionError } from './errors';

export interface EncryptedDatabasePaths {
  directory: string;
  primaryName: string;
  /** The encrypted copy while a migration runs. */
  pendingName: string;
  /** The plaintext source after the swap, until the caller confirms. */
  backupName: string;
  primaryPath: string;
  pendingPath: string;
  backupPath: string;
  /** The source once the copy has taken its place for good. Nothing ever opens it again. */
  supersededPath: string;
}

export function buildDatabasePaths(directory: string, databaseName: string): EncryptedDatabasePaths {
  const pathOf = (name: string) => `${directory.replace(/\/+$/, '')}/${name.replace(/^\/+/, '')}`;
  const pendingName = `${databaseName}.encrypted.pending`;
  const backupName = `${databaseName}.plaintext.backup`;
  return {
    directory,
    primaryName: databaseName,
    pendingName,
    backupName,
    primaryPath: pathOf(databaseName),
    pendingPath: pathOf(pendingName),
    backupPath: pathOf(backupName),
    supersededPath: pathOf(`${databaseName}.plaintext.superseded`),
  };
}

export function toFileUri(path: string): string {
  if (path.startsWith('file://')) return path;
  return path.startsWith('/') ? `file://${path}` : `file:///${path}`;
}

export function fileSetOf(path: string): string[] {
  return [path, `${path}-wal`, `${path}-shm`];
}

export async function deleteFileSet(files: FileStore, path: string): Promise<void> {
  for (const file of fileSetOf(path)) await files.remove(toFileUri(file));
}

const PLAINTEXT_HEADER = 'SQLite format 3\0';

/** Whether the file begins as an unencrypted database does. Anything else, a short file too, is taken as encrypted. */
export async function hasPlaintextHeader(files: FileStore, path: string): Promise<boolean> {
  try {
    const start = await files.readBytes(toFileUri(path), 0, PLAINTEXT_HEADER.length);
    return (
      start.length === PLAINTEXT_HEADER.length &&
      start.every((byte, index) => byte === PLAINTEXT_HEADER.charCodeAt(index))
    );
  } catch (error) {
    throw new MobileAgentV1EncryptionError(
      'database_unreadable',
      'Mobile Agent database header could not be inspected safely',
      error,
    );
  }
}
