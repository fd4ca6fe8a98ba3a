/*
 * Simulates offline map packs: a created pack is recorded in kept state, and a background pass
 * then fetches its style, glyphs, sprites, sources and tiles into a folder of its own, one file
 * per address. The record carries the progress and the files carry the bytes, so a pass that broke
 * off can be run again and fetches only what is not on disk yet. `load` serves an address from the
 * files of whichever pack has it, and from the network otherwise. Creating, listing and a network
 * change each ask for another pass.
 */
import { createHash, randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { MapPackRequest, MapPackStatus } from '@/platform/mapPacks/mapPacks.types';
import { writeFileAtomically } from '@/platform/node/atomicWrite';
import type { PhoneServices } from '@/platform/simulated/protocol';
import { runOnceMoreWhenAsked } from '@/utils/async';
import { tileRange } from '@/utils/mapTiles';
import type { Keep } from './parts';

interface Pack extends MapPackRequest, MapPackStatus {
  id: string;
  isComplete: boolean;
}

interface Style {
  glyphs?: string;
  sprite?: string;
  sources: Record<string, { url?: string }>;
  layers: { layout?: { 'text-font'?: string[] } }[];
}

/** Latin, and the letters that Romanian adds to it. */
const GLYPH_RANGES = ['0-255', '256-511', '512-767'];

/**
 * A layer's font list is joined with commas into one stack, and the set keeps a stack that several
 * layers share from being listed twice. Two stacks and a sprite make 2 × 3 + 4 = 10 addresses;
 * without `glyphs` or `sprite` that share is simply empty.
 */
function lookAddresses({ glyphs, sprite, layers }: Style): string[] {
  const fonts = new Set(layers.flatMap(({ layout }) => layout?.['text-font']?.join(',') ?? []));
  const ofFont = (font: string) =>
    GLYPH_RANGES.flatMap((range) => glyphs?.replace('{fontstack}', font).replace('{range}', range) ?? []);
  const sprites = sprite ? ['.json', '.png', '@2x.json', '@2x.png'].map((ending) => sprite + ending) : [];
  return [...[...fonts].flatMap(ofFont), ...sprites];
}

/**
 * Lazy, so that a wide area at a high zoom is not listed in full when the caller stops at its tile
 * limit. Both ends of each range are included.
 */
function* tileAddresses(template: string, { bounds, minZoom, maxZoom }: Pack): Generator<string> {
  for (let zoom = minZoom; zoom <= maxZoom; zoom += 1) {
    const { firstColumn, lastColumn, firstRow, lastRow } = tileRange(bounds, zoom);
    for (let column = firstColumn; column <= lastColumn; column += 1) {
      for (let row = firstRow; row <= lastRow; row += 1) {
        yield template.replace('{z}', String(zoom)).replace('{x}', String(column)).replace('{y}', String(row));
      }
    }
  }
}

/** The map renderer's store. A download that was cut off goes on when the network is back. */
export function createMapPacks(folder: string, keep: Keep, isConnected: () => boolean) {
  const kept = keep<{ packs: Pack[]; tileLimit: number }>('mapPacks', { packs: [], tileLimit: 6000 });
  let isOn = true;

  const folderOf = (id: string) => join(folder, 'mapPacks', id);
  // The hash turns an address into a plain file name. It depends on nothing but the address, which
  // is how `load` can look for the same one in each pack's folder.
  const fileOf = (id: string, url: string) => join(folderOf(id), createHash('sha256').update(url).digest('hex'));
  const find = (id: string): Pack => {
    const pack = kept.value.packs.find((one) => one.id === id);
    if (!pack) throw new Error(`There is no offline pack ${id}`);
    return pack;
  };

  /** Null for what the service does not have. */
  async function fetchBytes(url: string): Promise<Uint8Array | null> {
    if (!isOn || !isConnected()) throw new Error('Network request failed');
    const response = await fetch(url);
    const bytes = new Uint8Array(await response.arrayBuffer());
    if (response.status === 404) return null;
    if (!response.ok) throw new Error(`The map service answered ${response.status}`);
    return bytes;
  }

  async function store({ id }: Pack, url: string): Promise<Uint8Array | null> {
    const file = fileOf(id, url);
    if (existsSync(file)) return readFileSync(file);
    const bytes = await fetchBytes(url);
    // It may have been deleted meanwhile.
    find(id);
    // The phone may have been switched off during the fetch, so `isOn` is read again. A 404 leaves
    // no file, and a later pass asks for that address once more.
    if (bytes && isOn) writeFileAtomically(file, bytes);
    return bytes;
  }

  async function download(pack: Pack): Promise<void> {
    const storeJson = async <Value>(url: string) =>
      JSON.parse(new TextDecoder().decode((await store(pack, url)) ?? undefined)) as Value;
    const others = kept.value.packs.filter(({ id }) => id !== pack.id);
    // With a limit of 6000 and other packs holding 2500 and 1500 tiles, 2000 are left for this
    // one. Its own earlier count stays out of the sum, because the pass counts from zero again,
    // tiles already on disk included.
    const room = kept.value.tileLimit - others.reduce((sum, one) => sum + one.completedTileCount, 0);
    const progress = { completedTileCount: 0, completedTileSize: 0, isComplete: false };
    try {
      const style = await storeJson<Style>(pack.styleUrl);
      for (const url of lookAddresses(style)) await store(pack, url);
      for (const source of Object.values(style.sources).flatMap(({ url }) => url ?? [])) {
        const { tiles } = await storeJson<{ tiles: [string] }>(source);
        for (const url of tileAddresses(tiles[0], pack)) {
          // Stopping at the limit leaves `isComplete` false, so a later pass tries the pack again.
          if (progress.completedTileCount >= room) return;
          progress.completedTileSize += (await store(pack, url))?.length ?? 0;
          progress.completedTileCount += 1;
        }
      }
      progress.isComplete = true;
    } finally {
      // Reached after success, at the limit and after a failure alike. The list is read afresh
      // because packs may have come or gone during the awaits; a deleted one matches nothing and
      // is not brought back.
      const packs = kept.value.packs.map((one) => (one.id === pack.id ? { ...one, ...progress } : one));
      if (isOn) kept.change({ packs });
    }
  }

  const resume = runOnceMoreWhenAsked(async () => {
    // A failure is swallowed so that the next pack still gets its turn. A pack deleted since the
    // pass began fails in `store`, after its first fetch.
    for (const pack of kept.value.packs) if (!pack.isComplete) await download(pack).catch(() => undefined);
  });

  const service: PhoneServices['mapPacks'] = {
    setTileCountLimit: async (tileLimit) => kept.change({ tileLimit }),
    async list() {
      void resume();
      return kept.value.packs.map(({ id, metadata }) => ({ id, metadata }));
    },
    async status(id) {
      const { completedTileCount, completedTileSize } = find(id);
      return { completedTileCount, completedTileSize };
    },
    async create(request) {
      const pack = { ...request, id: randomUUID(), completedTileCount: 0, completedTileSize: 0, isComplete: false };
      mkdirSync(folderOf(pack.id), { recursive: true });
      kept.change({ packs: [...kept.value.packs, pack] });
      void resume();
    },
    async delete(id) {
      const pack = find(id);
      // Taking the record out is also what stops a running download: `store` looks it up after a
      // fetch and throws once it is gone.
      kept.change({ packs: kept.value.packs.filter((one) => one !== pack) });
      rmSync(folderOf(pack.id), { recursive: true, force: true });
    },
    async load(url) {
      const file = kept.value.packs.map(({ id }) => fileOf(id, url)).find(existsSync);
      const bytes = file ? new Uint8Array(readFileSync(file)) : await fetchBytes(url);
      if (!bytes) throw new Error('Not found');
      return bytes;
    },
  };

  return {
    service,
    networkChanged: () => void resume(),
    switchOff() {
      isOn = false;
    },
    control: { list: () => kept.value.packs, delete: service.delete },
  };
}
