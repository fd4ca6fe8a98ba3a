import { randomBytes } from 'node:crypto';
import { renameSync, rmSync, writeFileSync } from 'node:fs';

/**
 * A reader, or the next start after a kill, sees the old content or the new, never a part.
 * Only processes die here, never the computer, so nothing waits for the disk.
 */
export function writeFileAtomically(path: string, content: string | Uint8Array): void {
  const next = `${path}.${randomBytes(4).toString('hex')}.part`;
  try {
    writeFileSync(next, content);
    renameSync(next, path);
  } catch (error) {
    rmSync(next, { force: true });
    throw error;
  }
}
