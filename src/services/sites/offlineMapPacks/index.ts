/*
 * Brings the offline map packs on the phone in line with a list of sites, and sums up what they
 * occupy. A sync first asks whether downloading is allowed, then reads the tile service's
 * description, plans against the packs already present, deletes the surplus and creates what is
 * missing, one after another. Calls share the run in progress through a module variable.
 */
import { type MapPackRequest, mapPacks } from '#platform/mapPacks';
import { MAP_OFFLINE_STYLE_URL } from '@/config/mapService';
import type { MapBounds } from '@/utils/mapTiles';
import { checkOfflineEligibility, type OfflineEligibility } from './eligibility';
import {
  clampTierZoom,
  effectiveTierRadiusM,
  estimateTileCount,
  isOwnPack,
  isWithinBounds,
  MAP_TIERS,
  type MapTier,
  type OfflineMapSite,
  packKey,
  packMetadata,
  planPackSync,
  siteToTierBounds,
} from './plan';
import { readTileJson, resolveOfflineMapBounds, resolveOfflineMapPackZoomRange } from './tileSource';

export { type OfflineMapSite, toOfflineSites } from './plan';

export interface OfflinePackSyncResult {
  /** Pack keys. */
  created: string[];
  /** The renderer's ids. */
  deleted: string[];
  /** Pack keys. */
  failed: string[];
  /**
   * Set only when the phone was not eligible; reason is then given as well, and no pack was
   * listed, made or deleted.
   */
  skipped?: true;
  reason?: OfflineEligibility['reason'];
}

export interface OfflinePackSummary {
  /**
   * Includes packs whose status could not be read; those add nothing to tiles and bytes.
   */
  count: number;
  tiles: number;
  bytes: number;
}

const TILE_COUNT_LIMIT = 12_000;
const MAX_TILES_A_PACK = 1500;
const CREATION_ATTEMPTS = 3;

/**
 * Turns a promise into true or false, so that one pack's failure does not end the loop over the
 * others.
 */
const succeeds = (work: Promise<unknown>) =>
  work.then(
    () => true,
    () => false,
  );

/**
 * Not null exactly while a sync is under way.
 */
let running: Promise<OfflinePackSyncResult> | null = null;

/** Leaves exactly the packs of these sites on the phone. Whoever asks during a run gets that run's result. */
export function syncOfflinePacks(sites: readonly OfflineMapSite[]): Promise<OfflinePackSyncResult> {
  // Assigned before anything is awaited, so two calls in a row cannot both start a run. It is
  // cleared after a failure too; otherwise later callers would keep getting the same rejected
  // promise.
  running ??= runSync(sites).finally(() => {
    running = null;
  });
  return running;
}

async function runSync(sites: readonly OfflineMapSite[]): Promise<OfflinePackSyncResult> {
  const result: OfflinePackSyncResult = { created: [], deleted: [], failed: [] };
  const { eligible, reason } = await checkOfflineEligibility();
  if (!eligible) return { ...result, skipped: true, reason };

  await mapPacks.setTileCountLimit(TILE_COUNT_LIMIT);
  const source = await readTileJson();
  const { sourceMinZoom, sourceMaxZoom } = resolveOfflineMapPackZoomRange(source);
  // A tier that the service has no zooms for drops out here, and packs of that tier already on the
  // phone then count as surplus.
  const tiers = MAP_TIERS.flatMap((tier) => clampTierZoom(tier, sourceMinZoom, sourceMaxZoom) ?? []);
  const { toCreate, toDeletePackIds } = planPackSync({
    assignedSiteIds: sites.map(({ siteId }) => siteId),
    tierKeys: tiers.map(({ key }) => key),
    existingPacks: (await mapPacks.list()).map(({ id, metadata }) => ({ packId: id, metadata })),
  });

  // A pack that could not be deleted is merely absent from the result; it is still listed next
  // time and is planned for deletion again.
  for (const id of toDeletePackIds) if (await succeeds(mapPacks.delete(id))) result.deleted.push(id);
  for (const { siteId, tier } of toCreate) {
    // Cannot be missing: the planned ids were taken from this same list, as the tier keys were
    // from tiers.
    const site = sites.find((one) => one.siteId === siteId)!;
    const request = describePack(site, tiers.find(({ key }) => key === tier)!, resolveOfflineMapBounds(source));
    const isCreated = request !== null && (await createPackWithRetry(request));
    (isCreated ? result.created : result.failed).push(packKey(siteId, tier));
  }
  return result;
}

/** Null where the service has no tiles, or where they would be too many. */
function describePack(site: OfflineMapSite, tier: MapTier, sourceBounds: MapBounds | null): MapPackRequest | null {
  const { siteId, lat, lng, radiusM, name } = site;
  const { key, minZoom, maxZoom } = tier;
  const bounds = siteToTierBounds(lat, lng, effectiveTierRadiusM(tier.radiusM, radiusM));
  // Only the site's centre is held against the service's bounds, while the tile estimate covers
  // the whole box.
  if (!isWithinBounds(lat, lng, sourceBounds) || estimateTileCount(bounds, minZoom, maxZoom) > MAX_TILES_A_PACK) {
    return null;
  }
  return {
    styleUrl: MAP_OFFLINE_STYLE_URL,
    bounds,
    minZoom,
    maxZoom,
    metadata: { ...packMetadata(siteId, key), name },
  };
}

async function createPackWithRetry(request: MapPackRequest): Promise<boolean> {
  // Three attempts in all, one straight after another.
  for (let attempt = 0; attempt < CREATION_ATTEMPTS; attempt += 1) {
    if (await succeeds(mapPacks.create(request))) return true;
  }
  return false;
}

export async function getOfflinePackSummary(): Promise<OfflinePackSummary> {
  const packs = (await mapPacks.list().catch(() => [])).filter(isOwnPack);
  const statuses = await Promise.all(packs.map(({ id }) => mapPacks.status(id).catch(() => null)));
  return {
    count: packs.length,
    tiles: statuses.reduce((sum, status) => sum + (status?.completedTileCount ?? 0), 0),
    bytes: statuses.reduce((sum, status) => sum + (status?.completedTileSize ?? 0), 0),
  };
}
