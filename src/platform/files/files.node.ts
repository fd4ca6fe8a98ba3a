import { createFileStore, folderAddress } from '../node/fileStore';
import { phonePath } from '../node/phoneFolder';
import { phoneLink } from '../node/phoneLink';
import type { FilesPort } from './files.types';

export type * from './files.types';

export const files: FilesPort = {
  ...createFileStore(() => phonePath('documents')),
  cacheDirectory: () => folderAddress(phonePath('cache')),
  availableBytes: () => phoneLink().services.storage.availableBytes(),
  addressOf: async (uri) => ({ address: uri, release: () => undefined }),
};
