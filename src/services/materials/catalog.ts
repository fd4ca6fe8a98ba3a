/*
 * Searches the material catalogue on the server and keeps a short list of recent picks on the
 * phone, one list per cache key. Rows from either source pass the same filter, so callers get only
 * rows with a text id and name. Failures end as `unavailable`, an empty list or a lost pick.
 */
import { keyValue } from '#platform/keyValue';
import { callNow } from '@/services/foundation/callNow';
import type { CapturedSession } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { recordsOf } from '@/utils/plainData';

export interface MaterialCatalogRow {
  materialId: string;
  name: string;
  unit?: string;
}

/** With a `materialId` it names a material of the catalogue; without one, whatever the worker typed. */
export interface MaterialPick {
  name: string;
  materialId: string | null;
  unit: string | null;
}

export type CatalogSearchResult = { kind: 'ready'; rows: MaterialCatalogRow[] } | { kind: 'unavailable' };

const LONGEST_SEARCH = 80;
const KEPT_PICKS = 8;

const recentKey = (cacheKey: string) => `@material_catalog_recent_v1:${cacheKey}`;

function catalogRowsOf(value: unknown): MaterialCatalogRow[] {
  const rows = recordsOf(value).filter(
    ({ materialId, name }) => typeof materialId === 'string' && typeof name === 'string',
  );
  return rows as unknown as MaterialCatalogRow[];
}

/**
 * An absent entry counts as an empty list. Damaged rows are dropped before the cut, so they take
 * no place among the eight.
 */
const picksIn = (stored: string | null) =>
  catalogRowsOf(attempt(() => JSON.parse(stored ?? '[]'))).slice(0, KEPT_PICKS);

/** Never rejects. */
export async function searchMaterialCatalog(session: CapturedSession, text: string): Promise<CatalogSearchResult> {
  // Trimmed before it is cut, so blanks in front use up none of the 80 letters.
  const search = text.trim().slice(0, LONGEST_SEARCH);
  try {
    const name = 'materialRequests:listMaterialCatalogForSession';
    return { kind: 'ready', rows: catalogRowsOf(await callNow(session, name, search ? { search } : {}, 'query')) };
  } catch {
    return { kind: 'unavailable' };
  }
}

/** The most recent first. Never rejects. */
export async function readRecentMaterialPicks(cacheKey: string | null): Promise<MaterialCatalogRow[]> {
  return cacheKey ? keyValue.getItem(recentKey(cacheKey)).then(picksIn, () => []) : [];
}

/** A failure loses this pick only. */
export async function rememberMaterialPick(cacheKey: string | null, row: MaterialCatalogRow): Promise<void> {
  if (!cacheKey) return;
  await keyValue
    .update(recentKey(cacheKey), (stored) => {
      // Taken out before it goes in front, so a repeated pick moves up instead of standing twice:
      // picking a again after b gives a, b.
      const others = picksIn(stored).filter(({ materialId }) => materialId !== row.materialId);
      return JSON.stringify([row, ...others].slice(0, KEPT_PICKS));
    })
    .catch(() => undefined);
}
