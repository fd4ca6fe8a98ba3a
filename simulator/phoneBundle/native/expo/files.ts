/*
 * Gives the application both file interfaces over the same folders. The older functions wait for
 * the phone's file service, while the classes work on the disk at once with Node's synchronous
 * calls. An address that begins with `content:` has no path on disk, so the classes send it to the
 * saved files instead. What Node throws inside `ofPhone` reaches the application as a coded error.
 */
import {
  appendFileSync,
  closeSync,
  fstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { fileURLToPath } from 'node:url';
import { DOWNLOADS } from '../../../phone/savedFiles';
import type { Modules, Process } from '../parts';
import { codedError, type ExpoObjects } from './objects';

type Encoded = { encoding?: 'utf8' | 'base64' };
type Address = string | { uri: string };

const addressOf = (given: Address) => (typeof given === 'string' ? given : given.uri);
/**
 * A missing entry gives undefined and not an error, and `exists`, `size` and `info` build on that.
 * The address must be a `file:` one, as `fileURLToPath` throws on others.
 */
const found = (uri: string) => statSync(fileURLToPath(uri), { throwIfNoEntry: false });

/** Errors and bytes of Node's own become those of the phone's engine. */
function ofPhone<Value>(work: () => Value): Value {
  // Catches only what is thrown while `work` runs. A promise would be handed back as it is, and
  // its later failure would pass by.
  try {
    return work();
  } catch (error) {
    throw codedError('ERR_UNABLE_TO_ACCESS', (error as Error).message);
  }
}

/** The older functions, which wait, go to the phone's storage; the newer classes answer at once, from the same folder. */
export function fileModules({ link, outside }: Process, { SharedObject }: ExpoObjects): Modules {
  const { files } = link.services;
  const { documents, cache } = link.state.folders;
  const { savedFiles } = outside;
  const isSaved = (uri: string) => uri.startsWith('content:');

  class Entry extends SharedObject {
    uri: string;

    constructor(address: Address) {
      super();
      this.uri = addressOf(address);
    }

    get path() {
      return fileURLToPath(this.uri);
    }

    get exists() {
      return found(this.uri) !== undefined;
    }

    get size() {
      // A file that is not there has size 0 on disk.
      return isSaved(this.uri) ? ofPhone(() => savedFiles.size(this.uri)) : (found(this.uri)?.size ?? 0);
    }

    validatePath(): void {}

    delete() {
      // Without `force`, removing something that does not exist throws, and so ends as
      // `ERR_UNABLE_TO_ACCESS`. `recursive` is needed for folders.
      ofPhone(() => (isSaved(this.uri) ? savedFiles.remove(this.uri) : rmSync(this.path, { recursive: true })));
    }
  }
  class FileSystemFile extends Entry {
    write(content: string | Uint8Array, { append = false } = {}) {
      ofPhone(() => {
        if (isSaved(this.uri)) savedFiles.write(this.uri, new Uint8Array(Buffer.from(content)));
        else (append ? appendFileSync : writeFileSync)(this.path, content);
      });
    }

    textSync() {
      return ofPhone(() => readFileSync(this.path, 'utf8'));
    }

    async bytes() {
      return new Uint8Array(ofPhone(() => (isSaved(this.uri) ? savedFiles.read(this.uri) : readFileSync(this.path))));
    }

    open() {
      // The descriptor stays open until the caller uses `close`.
      const file = ofPhone(() => openSync(this.path, 'r'));
      return {
        offset: 0,
        size: fstatSync(file).size,
        // Each call goes on where the last one ended. A file of 10 bytes read by 4 gives 4, 4 and
        // 2 bytes, then an empty array. It must be called on the handle itself, which holds
        // `offset`.
        readBytes(length: number) {
          const bytes = new Uint8Array(length);
          const read = ofPhone(() => readSync(file, bytes, 0, length, this.offset));
          this.offset += read;
          // Cuts off the zeros that the file did not fill.
          return bytes.slice(0, read);
        },
        close: () => closeSync(file),
      };
    }
  }
  class FileSystemDirectory extends Entry {
    create({ intermediates = false, idempotent = false } = {}) {
      ofPhone(() => {
        // A folder that exists is left alone only with `idempotent`. Otherwise `mkdirSync`
        // decides: without `intermediates` it throws for an existing folder or a missing parent.
        if (!idempotent || !this.exists) mkdirSync(this.path, { recursive: intermediates });
      });
    }

    createFile(name: string) {
      return new FileSystemFile(savedFiles.create(name));
    }

    listAsRecords() {
      return ofPhone(() => readdirSync(this.path, { withFileTypes: true })).map((entry) => ({
        isDirectory: entry.isDirectory(),
        uri: `${this.uri.replace(/\/$/, '')}/${encodeURIComponent(entry.name)}`,
      }));
    }
  }

  const places = { documentDirectory: documents, cacheDirectory: cache, bundleDirectory: 'asset:///' };
  return {
    ExponentFileSystem: {
      ...places,
      async getInfoAsync(uri: string) {
        // Asked first, because the line after it relies on finding an entry.
        if (!(await files.exists(uri))) return { exists: false, isDirectory: false };
        return { exists: true, isDirectory: found(uri)!.isDirectory(), uri, size: await files.size(uri) };
      },
      // With `base64` the raw bytes are read and encoded here; any other encoding, or none, is
      // read as text. Writing does the same the other way round.
      readAsStringAsync: async (uri: string, { encoding }: Encoded = {}) =>
        encoding === 'base64' ? Buffer.from(await files.readBytes(uri)).toString('base64') : files.readText(uri),
      writeAsStringAsync: (uri: string, text: string, { encoding }: Encoded = {}) =>
        encoding === 'base64'
          ? files.writeBytes(uri, new Uint8Array(Buffer.from(text, 'base64')))
          : files.writeText(uri, text),
      async deleteAsync(uri: string, { idempotent = false } = {}) {
        // With `idempotent` the check is skipped and the removal is asked for at once.
        if (!idempotent && !(await files.exists(uri)))
          throw codedError('ERR_FILESYSTEM', `File '${uri}' does not exist`);
        await files.remove(uri);
      },
      moveAsync: ({ from, to }: { from: string; to: string }) => files.move(from, to),
      copyAsync: ({ from, to }: { from: string; to: string }) => files.copy(from, to),
      makeDirectoryAsync: (uri: string) => files.makeDirectory(uri),
      readDirectoryAsync: (uri: string) => files.list(uri),
    },
    FileSystem: {
      ...places,
      FileSystemFile,
      FileSystemDirectory,
      info: (uri: string) => ({ exists: found(uri) !== undefined, isDirectory: found(uri)?.isDirectory() ?? null }),
      async pickDirectoryAsync() {
        // Leaving the picker is an error here, unlike in the image picker. Any other answer leads
        // to the one downloads folder.
        if (!(await link.services.savedFiles.pickFolder()))
          throw codedError('ERR_PICKER_CANCELLED', 'The file picker was cancelled');
        return new FileSystemDirectory(DOWNLOADS);
      },
      totalDiskSpace: 64e9,
      // A getter, so that each reading asks for the space that is free at that moment.
      get availableDiskSpace() {
        return outside.freeBytes();
      },
    },
  };
}
