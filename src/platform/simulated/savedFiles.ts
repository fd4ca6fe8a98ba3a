/*
 * Hands each operation on saved files to the phone's service. The link is asked for anew at every
 * call, so nothing here holds on to one.
 */
import type { SavedFilesPort } from '../savedFiles/savedFiles.types';
import type { PhoneLink } from './phoneLink';

export const simulatedSavedFiles = (link: () => PhoneLink): SavedFilesPort => ({
  create: (fileName, mimeType) => link().services.savedFiles.create(fileName, mimeType),
  write: (uri, bytes) => link().services.savedFiles.write(uri, bytes),
  size: (uri) => link().services.savedFiles.size(uri),
  read: (uri) => link().services.savedFiles.read(uri),
  remove: (uri) => link().services.savedFiles.remove(uri),
  view: (uri, mimeType) => link().services.savedFiles.view(uri, mimeType),
});
