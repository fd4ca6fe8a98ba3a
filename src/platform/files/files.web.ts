import { phoneLink } from '../web/phoneLink';
import type { FilesPort } from './files.types';

export type * from './files.types';

const store = () => phoneLink().services.files;

export const files: FilesPort = {
  documentsDirectory: () => phoneLink().state.folders.documents,
  cacheDirectory: () => phoneLink().state.folders.cache,
  availableBytes: () => phoneLink().services.storage.availableBytes(),
  async addressOf(uri) {
    const address = URL.createObjectURL(new Blob([new Uint8Array(await store().readBytes(uri))]));
    return { address, release: () => URL.revokeObjectURL(address) };
  },
  exists: (uri) => store().exists(uri),
  makeDirectory: (uri) => store().makeDirectory(uri),
  list: (uri) => store().list(uri),
  size: (uri) => store().size(uri),
  readText: (uri) => store().readText(uri),
  writeText: (uri, text) => store().writeText(uri, text),
  readBytes: (uri, position, length) => store().readBytes(uri, position, length),
  writeBytes: (uri, bytes) => store().writeBytes(uri, bytes),
  appendBytes: (uri, bytes) => store().appendBytes(uri, bytes),
  move: (from, to) => store().move(from, to),
  copy: (from, to) => store().copy(from, to),
  remove: (uri) => store().remove(uri),
};
