import { Directory, File } from 'expo-file-system';
import { startActivityAsync } from 'expo-intent-launcher';
import type { SavedFilesPort } from './savedFiles.types';

export type * from './savedFiles.types';

const GRANT_READ_URI_PERMISSION = 1;

export const savedFiles: SavedFilesPort = {
  // Not Android's "create document": the intent launcher answers a description of its result, without the address.
  async create(fileName, mimeType) {
    try {
      return (await Directory.pickDirectoryAsync()).createFile(fileName, mimeType).uri;
    } catch (error) {
      if ((error as { code?: string }).code === 'ERR_PICKER_CANCELLED') return null;
      throw error;
    }
  },
  write: async (uri, bytes) => new File(uri).write(bytes),
  size: async (uri) => new File(uri).size,
  read: (uri) => new File(uri).bytes(),
  remove: async (uri) => new File(uri).delete(),
  async view(uri, mimeType) {
    await startActivityAsync('android.intent.action.VIEW', {
      data: uri,
      type: mimeType,
      flags: GRANT_READ_URI_PERMISSION,
    });
  },
};
