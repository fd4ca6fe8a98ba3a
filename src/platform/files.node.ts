import { closeSync, constants, copyFileSync, existsSync, openSync, readSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { fileURLToPath, pathToFileURL } from 'node:url';
import type { FileStore } from './files.types';
import { writeFileAtomically } from './node/atomicWrite';
import { phonePath } from './node/phoneFolder';

export type * from './files.types';

export function createFileStore(documents: () => string): FileStore {
  return {
    documentsDirectory: () => `${pathToFileURL(documents()).href.replace(/\/+$/, '')}/`,
    async exists(uri) {
      return existsSync(fileURLToPath(uri));
    },
    async makeDirectory(uri) {
      await mkdir(fileURLToPath(uri), { recursive: true });
    },
    list: (uri) => readdir(fileURLToPath(uri)),
    async size(uri) {
      return (await stat(fileURLToPath(uri))).size;
    },
    readText: (uri) => readFile(fileURLToPath(uri), 'utf8'),
    async writeText(uri, text) {
      writeFileAtomically(fileURLToPath(uri), text);
    },
    async readBytes(uri, position = 0, length) {
      const path = fileURLToPath(uri);
      const wanted = length ?? Math.max(0, (await stat(path)).size - position);
      const bytes = new Uint8Array(wanted);
      const file = openSync(path, 'r');
      try {
        return bytes.subarray(0, readSync(file, bytes, 0, wanted, position));
      } finally {
        closeSync(file);
      }
    },
    async writeBytes(uri, bytes) {
      writeFileAtomically(fileURLToPath(uri), bytes);
    },
    move: (from, to) => rename(fileURLToPath(from), fileURLToPath(to)),
    async copy(from, to) {
      copyFileSync(fileURLToPath(from), fileURLToPath(to), constants.COPYFILE_FICLONE);
    },
    remove: (uri) => rm(fileURLToPath(uri), { recursive: true, force: true }),
  };
}

export const files = createFileStore(() => phonePath('documents'));
