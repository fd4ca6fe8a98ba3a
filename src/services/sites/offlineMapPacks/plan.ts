/*
 * Holds the rules of the offline packs as plain calculations, without touching network or storage.
 * Projects become sites, a tier and a site become a bounding box with a tile estimate, and
 * planPackSync compares the wanted packs with the existing ones. The metadata written into a pack
 * is what later identifies it, so packMetadata, isOwnPack and packKey have to stay in step.
 */
import { type MapBounds, tileRange } from '@/utils/mapTiles';
import { finiteOrNull } from '@/utils/plainData';
import type { ProjectRecord } from '../attendanceGeofences';
import { projectIdOf, siteOfProject } from '../projectPlace';

/** Packs without it belong to somebody else, and are neither touched nor counted. */
export const OFFLINE_PACK_NAMESPACE = 'pontaj-map-v1';

export interface MapTier {
  key: string;
  radiusM: number;
  minZoom: number;
  maxZoom: number;
}

/** The nearer to the site, the more detail. */
export const MAP_TIERS: readonly MapTier[] = [
  { key: 'region', radiusM: 30_000, minZoom: 10, maxZoom: 11 },
  { key: 'city', radiusM: 9000, minZoom: 12, maxZoom: 13 },
  { key: 'site', radiusM: 2000, minZoom: 14, maxZoom: 14 },
];

/**
 * Makes a tier grow with a large site: a radius of 30,000 m asks for 42,000 m in every tier, while
 * one of 100 m leaves them all as they are.
 */
const SITE_RADIUS_FACTOR = 1.4;
const METRES_A_DEGREE = 111_320;

export interface OfflineMapSite {
  siteId: string;
  lat: number;
  lng: number;
  radiusM: number;
  name: string | null;
}

/**
 * A project without an id or without a place is left out.
 */
export function toOfflineSites(projects: readonly ProjectRecord[]): OfflineMapSite[] {
  return projects.flatMap((project) => {
    const [siteId, site] = [projectIdOf(project), siteOfProject(project)];
    return siteId && site ? { siteId, lat: site.lat, lng: site.lng, radiusM: site.radiusM, name: site.name } : [];
  });
}

/**
 * Identifies a pack by site and tier, such as 'house#city'. Changing the format is harmless to
 * stored packs, as their keys are rebuilt from metadata.
 */
export const packKey = (siteId: string, tier: string) => `${siteId}#${tier}`;

export const packMetadata = (siteId: string, tier: string) => ({ namespace: OFFLINE_PACK_NAMESPACE, siteId, tier });

export const isOwnPack = ({ metadata }: { metadata: Record<string, unknown> | null }) =>
  metadata?.namespace === OFFLINE_PACK_NAMESPACE;

/** Null when the source has none of the tier's zooms. */
export function clampTierZoom(tier: MapTier, sourceMinZoom: number, sourceMaxZoom: number): MapTier | null {
  // The overlap of both ranges. For a source of 11 to 13, region 10–11 becomes 11–11, and site
  // 14–14 becomes 14–13, which is empty.
  const [minZoom, maxZoom] = [Math.max(tier.minZoom, sourceMinZoom), Math.min(tier.maxZoom, sourceMaxZoom)];
  return minZoom > maxZoom ? null : { ...tier, minZoom, maxZoom };
}

export function effectiveTierRadiusM(tierRadiusM: number, siteRadiusM: number): number {
  return Math.max(tierRadiusM, SITE_RADIUS_FACTOR * (finiteOrNull(siteRadiusM) ?? 0));
}

export function siteToTierBounds(lat: number, lng: number, radiusM: number): MapBounds {
  const halfHeight = radiusM / METRES_A_DEGREE;
  // A degree of longitude shrinks with the cosine of the latitude. At 60° a radius of 11,132 m is
  // 0.1° in height but 0.2° in width.
  const halfWidth = radiusM / (METRES_A_DEGREE * Math.cos((lat * Math.PI) / 180) || 1);
  return [lng - halfWidth, lat - halfHeight, lng + halfWidth, lat + halfHeight];
}

export function isWithinBounds(lat: number, lng: number, bounds: MapBounds | null): boolean {
  // Unknown bounds exclude nothing.
  if (!bounds) return true;
  const [west, south, east, north] = bounds;
  return west <= lng && lng <= east && south <= lat && lat <= north;
}

export function estimateTileCount(bounds: MapBounds, minZoom: number, maxZoom: number): number {
  let count = 0;
  for (let zoom = minZoom; zoom <= maxZoom; zoom += 1) {
    const { firstColumn, lastColumn, firstRow, lastRow } = tileRange(bounds, zoom);
    // First and last are both included, hence the added one: columns 5 to 7 and rows 3 to 4 make 3
    // × 2 = 6 tiles.
    count += (Math.abs(lastColumn - firstColumn) + 1) * (Math.abs(lastRow - firstRow) + 1);
  }
  return count;
}

/** A pack that is there is never made again, however far its download has come. */
export function planPackSync({
  assignedSiteIds,
  tierKeys,
  existingPacks,
}: {
  assignedSiteIds: readonly string[];
  tierKeys: readonly string[];
  existingPacks: readonly { packId: string; metadata: Record<string, unknown> | null }[];
}): { toCreate: { siteId: string; tier: string }[]; toDeletePackIds: string[] } {
  // Keyed by pack, so a site listed twice is wanted once.
  const wanted = new Map(
    assignedSiteIds.flatMap((siteId) => tierKeys.map((tier) => [packKey(siteId, tier), { siteId, tier }] as const)),
  );
  // Own packs with incomplete metadata get a key that no wanted pack has, and so end up among the
  // deletions. Packs of another namespace are filtered out before that and appear in neither list.
  const present = existingPacks.filter(isOwnPack).map(({ packId, metadata }) => {
    const { siteId, tier } = metadata ?? {};
    return { packId, key: typeof siteId === 'string' ? packKey(siteId, typeof tier === 'string' ? tier : '') : '' };
  });
  return {
    toCreate: [...wanted].filter(([key]) => !present.some((pack) => pack.key === key)).map(([, pack]) => pack),
    toDeletePackIds: present.filter(({ key }) => !wanted.has(key)).map(({ packId }) => packId),
  };
}
