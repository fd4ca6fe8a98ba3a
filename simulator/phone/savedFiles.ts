import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, join, parse } from 'node:path';
import type { PhoneServices } from '@/platform/simulated/protocol';
import type { Keep } from './parts';

const ADDRESS = 'content://downloads/';

/** The phone's own folder of downloads, with the picker that leads there and a viewer for what lies in it. */
export function createSavedFiles(keep: Keep, phoneFolder: string) {
  const folder = join(phoneFolder, 'downloads');
  const settings = keep('savedFiles', { closesPicker: false, hasViewer: true });
  const viewed = new Set<string>();

  const pathOf = (name: string) => join(folder, basename(name));
  const existing = (uri: string) => {
    if (!uri.startsWith(ADDRESS) || !existsSync(pathOf(uri))) throw new Error(`There is no document at ${uri}`);
    return pathOf(uri);
  };
  const service: PhoneServices['savedFiles'] = {
    async create(fileName) {
      if (settings.value.closesPicker) return null;
      // As Android does: an earlier file of that name stays.
      const { name, ext, base } = parse(fileName);
      let free = base;
      for (let number = 1; existsSync(pathOf(free)); number += 1) free = `${name} (${number})${ext}`;
      mkdirSync(folder, { recursive: true });
      writeFileSync(pathOf(free), '');
      return ADDRESS + free;
    },
    write: async (uri, bytes) => writeFileSync(existing(uri), bytes),
    size: async (uri) => statSync(existing(uri)).size,
    read: async (uri) => new Uint8Array(readFileSync(existing(uri))),
    remove: async (uri) => rmSync(existing(uri)),
    async view(uri) {
      if (!settings.value.hasViewer) throw new Error('No Activity found to handle Intent');
      viewed.add(basename(existing(uri)));
    },
  };
  return {
    service,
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
