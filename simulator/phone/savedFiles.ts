import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, join, parse } from 'node:path';
import type { PhoneServices } from '@/platform/simulated/protocol';
import type { Application } from './application';
import type { Keep } from './parts';

export const DOWNLOADS = 'content://downloads/';

/** Android answers for these at once. */
export interface SavedFiles {
  create(fileName: string): string;
  write(uri: string, bytes: Uint8Array): void;
  size(uri: string): number;
  read(uri: string): Uint8Array;
  remove(uri: string): void;
  view(uri: string): void;
}

/** The phone's own folder of downloads, with the picker that leads there and a viewer for what lies in it. */
export function createSavedFiles(
  keep: Keep,
  phoneFolder: string,
  application: Pick<Application, 'assertLibraryIsBound' | 'below'>,
) {
  const folder = join(phoneFolder, 'downloads');
  const settings = keep('savedFiles', { closesPicker: false, hasViewer: true });
  // Names of documents that were opened for viewing; held in memory, so it starts empty with each
  // call of `createSavedFiles`.
  const viewed = new Set<string>();

  // Takes a bare name or a whole address: `basename` keeps what follows the last slash, so a name
  // with folders in it still lands directly in the downloads.
  const pathOf = (name: string) => join(folder, basename(name));
  const existing = (uri: string) => {
    if (!uri.startsWith(DOWNLOADS) || !existsSync(pathOf(uri))) throw new Error(`There is no document at ${uri}`);
    return pathOf(uri);
  };
  const files: SavedFiles = {
    create(fileName) {
      // As Android does: an earlier file of that name stays.
      const { name, ext, base } = parse(fileName);
      // With "hours.pdf" and "hours (1).pdf" present, the loop tries both and settles on "hours
      // (2).pdf".
      let free = base;
      for (let number = 1; existsSync(pathOf(free)); number += 1) free = `${name} (${number})${ext}`;
      mkdirSync(folder, { recursive: true });
      // The empty file claims the name at once: the next `create` counts past it, and `write`,
      // which demands an existing document, can fill it.
      writeFileSync(pathOf(free), '');
      return DOWNLOADS + free;
    },
    write: (uri, bytes) => writeFileSync(existing(uri), bytes),
    size: (uri) => statSync(existing(uri)).size,
    read: (uri) => new Uint8Array(readFileSync(existing(uri))),
    remove: (uri) => rmSync(existing(uri)),
    view(uri) {
      if (!settings.value.hasViewer) throw new Error('No Activity found to handle Intent');
      viewed.add(basename(existing(uri)));
    },
  };
  const pickFolder = async () => {
    application.assertLibraryIsBound();
    // False stands for a picker that was closed without a choice; `create` then answers null and
    // makes no file.
    return application.below(async () => !settings.value.closesPicker);
  };
  const service: PhoneServices['savedFiles'] = {
    pickFolder,
    create: async (fileName) => ((await pickFolder()) ? files.create(fileName) : null),
    write: async (uri, bytes) => files.write(uri, bytes),
    size: async (uri) => files.size(uri),
    read: async (uri) => files.read(uri),
    remove: async (uri) => files.remove(uri),
    view: async (uri) => files.view(uri),
  };
  return {
    service,
    files,
    control: {
      list: () =>
        (existsSync(folder) ? readdirSync(folder) : []).map((name) => ({
          name,
          byteLength: statSync(pathOf(name)).size,
          wasViewed: viewed.has(name),
        })),
      bytesOf: (name: string) => new Uint8Array(readFileSync(pathOf(name))),
      settings: () => settings.value,
      set: (next: Partial<typeof settings.value>) => settings.change(next),
    },
  };
}
