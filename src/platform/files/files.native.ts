import { File, FileMode, Paths } from 'expo-file-system';
// Only the older module renames over an existing file in one step; the newer one removes the file first.
import {
  cacheDirectory,
  copyAsync,
  deleteAsync,
  documentDirectory,
  getInfoAsync,
  makeDirectoryAsync,
  moveAsync,
  readAsStringAsync,
  readDirectoryAsync,
  writeAsStringAsync,
} from 'expo-file-system/legacy';
import { crypto } from '../crypto/crypto.native';
import type { FilesPort } from './files.types';

export type * from './files.types';

async function replace(uri: string, write: (part: string) => unknown): Promise<void> {
  const part = `${uri}.${crypto.randomUuid()}.part`;
  try {
    await write(part);
    await moveAsync({ from: part, to: uri });
  } catch (error) {
    await deleteAsync(part, { idempotent: true }).catch(() => undefined);
    throw error;
  }
}

/** On a disk that fills up meanwhile the library writes what has room, and calls that a success. */
function writeWhole(uri: string, bytes: Uint8Array, append = false): void {
  const file = new File(uri);
  const sizeBefore = append && file.exists ? file.size : 0;
  file.write(bytes, { append });
  if (file.size !== sizeBefore + bytes.length) throw new Error('The disk is full');
}

export const files: FilesPort = {
  documentsDirectory: () => documentDirectory,
  cacheDirectory: () => cacheDirectory,
  availableBytes: async () => Paths.availableDiskSpace,
  addressOf: async (uri) => ({ address: uri, release: () => undefined }),
  exists: async (uri) => (await getInfoAsync(uri)).exists,
  makeDirectory: (uri) => makeDirectoryAsync(uri, { intermediates: true }),
  list: (uri) => readDirectoryAsync(uri),
  async size(uri) {
    const info = await getInfoAsync(uri);
    if (!info.exists) throw new Error('File does not exist');
    return info.size;
  },
  readText: (uri) => readAsStringAsync(uri),
  writeText: (uri, text) => replace(uri, (part) => writeAsStringAsync(part, text)),
  async readBytes(uri, position = 0, length) {
    const file = new File(uri).open(FileMode.ReadOnly);
    try {
      file.offset = position;
      return file.readBytes(length ?? Math.max(0, (file.size ?? 0) - position));
    } finally {
      file.close();
    }
  },
  writeBytes: (uri, bytes) => replace(uri, (part) => writeWhole(part, bytes)),
  appendBytes: async (uri, bytes) => writeWhole(uri, bytes, true),
  move: (from, to) => moveAsync({ from, to }),
  copy: (from, to) => copyAsync({ from, to }),
  remove: (uri) => deleteAsync(uri, { idempotent: true }),
};
