/*
 * Serves the file store from Node's own file system, with file addresses at its border and plain
 * paths inside. An operation first meets the planned storage faults as a read or a write, and
 * touches the disk only once they let it pass. Whole contents are replaced atomically, while
 * appended bytes go straight into the file.
 */
import { constants } from 'node:fs';
import { access, appendFile, copyFile, mkdir, open, readdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { fileURLToPath, pathToFileURL } from 'node:url';
import type { FileStore } from '../files/files.types';
import { writeFileAtomically } from './atomicWrite';
import { ownStorageFaults } from './storageFaults';

export const folderAddress = (path: string) => `${pathToFileURL(path).href.replace(/\/+$/, '')}/`;

export function createFileStore(documents: () => string, faults = ownStorageFaults): FileStore {
  const reading = async (uri: string) => {
    await faults.strike('files', 'read', uri);
    return fileURLToPath(uri);
  };
  const writing = async (uri: string) => {
    await faults.strike('files', 'write', uri);
    return fileURLToPath(uri);
  };
  return {
    documentsDirectory: () => folderAddress(documents()),
    // Only a failed access counts as false; a planned fault still rejects.
    exists: async (uri) =>
      access(await reading(uri)).then(
        () => true,
        () => false,
      ),
    async makeDirectory(uri) {
      await mkdir(await writing(uri), { recursive: true });
    },
    list: async (uri) => readdir(await reading(uri)),
    size: async (uri) => (await stat(await reading(uri))).size,
    readText: async (uri) => readFile(await reading(uri), 'utf8'),
    async writeText(uri, text) {
      writeFileAtomically(await writing(uri), text);
    },
    async readBytes(uri, position = 0, length) {
      const file = await open(await reading(uri), 'r');
      try {
        // Without a length it takes the rest of the file; a position beyond the end gives zero
        // bytes instead of a negative size.
        const bytes = new Uint8Array(length ?? Math.max(0, (await file.stat()).size - position));
        const { bytesRead } = await file.read(bytes, 0, bytes.length, position);
        // Cuts off what was not filled: 5 bytes asked at position 8 of a 10-byte file give 2.
        return bytes.subarray(0, bytesRead);
      } finally {
        await file.close();
      }
    },
    async writeBytes(uri, bytes) {
      writeFileAtomically(await writing(uri), bytes);
    },
    appendBytes: async (uri, bytes) => appendFile(await writing(uri), bytes),
    // Faults are matched against the source alone, unlike in copy.
    move: async (from, to) => rename(await writing(from), fileURLToPath(to)),
    copy: async (from, to) => copyFile(await reading(from), await writing(to), constants.COPYFILE_FICLONE),
    remove: async (uri) => rm(await writing(uri), { recursive: true, force: true }),
  };
}
