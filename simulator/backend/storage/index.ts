import { createHash } from 'node:crypto';
import { STORAGE_ORIGIN } from '@/platform/simulated/connection';
import { type Document, randomId, type Writer } from '../store';
import type { Objects } from './objects';

/** Who asked for an upload address, and what for, e.g. "task:<id>": whoever is handed a storage id checks both. */
interface Uploader {
  workerId: string;
  purpose: string;
}

declare module '../schema' {
  interface Tables {
    /** What came through a one-time address; the id is the storage id. */
    storedFiles: Uploader & { contentType: string; byteLength: number; sha256: string };
  }
}

/** Each is also the target by which a fault names it. */
export const STORAGE_PATHS = {
  put: '/storage/put',
  get: '/storage/get',
  upload: '/storage/upload',
  file: '/storage/file',
} as const;

export interface GetGrant {
  key: string;
  expiresAt: number;
}

export interface PutGrant extends GetGrant {
  byteLength: number;
  /** Must come with exactly these values. Name none that a browser may not set, such as "Content-Length". */
  headers: Record<string, string>;
}

export interface UploadGrant extends Uploader {
  storageId: string;
  expiresAt: number;
}

const UPLOAD_ADDRESS_LIFE_MS = 3_600_000;

export type Storage = ReturnType<typeof createStorage>;

/** The object storage as the backend's functions and the office see it. */
export function createStorage(objects: Objects, now: () => number, publicAddress: () => string) {
  return {
    /** Signed HTTPS addresses, good for the simulated phone's `http` port until they expire. */
    putUrl: (grant: PutGrant) => STORAGE_ORIGIN + objects.signedPath(STORAGE_PATHS.put, grant),
    getUrl: (grant: GetGrant) => STORAGE_ORIGIN + objects.signedPath(STORAGE_PATHS.get, grant),

    /** Takes one POST of bytes, and answers `{ storageId }`. */
    uploadUrl(uploader: Uploader): string {
      const grant: UploadGrant = { ...uploader, storageId: randomId(), expiresAt: now() + UPLOAD_ADDRESS_LIFE_MS };
      return STORAGE_ORIGIN + objects.signedPath(STORAGE_PATHS.upload, grant);
    },

    /** A lasting address that an image, a player or the panel can open; a storage id is a key too. */
    fileUrl: (key: string) => publicAddress() + objects.signedPath(STORAGE_PATHS.file, { key }),

    read: (key: string) => objects.read(key),
    write: (key: string, bytes: Uint8Array, contentType: string) => objects.write(key, bytes, contentType),

    keepFile(
      db: Writer,
      { bytes, ...file }: Uploader & { bytes: Uint8Array; contentType: string },
      storageId = randomId(),
    ): Document<'storedFiles'> {
      objects.write(storageId, bytes, file.contentType);
      const sha256 = createHash('sha256').update(bytes).digest('hex');
      return db.insert('storedFiles', { ...file, byteLength: bytes.length, sha256 }, storageId);
    },
  };
}
