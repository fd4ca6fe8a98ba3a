import { files } from '#platform/files';
import { callNow } from '@/services/foundation/callNow';
import { isKept, keepCapture, PHOTO_GONE } from '@/services/foundation/captures';
import { officeTime } from '@/utils/time';
import { currentQuantityScope, noSessionError, requireSessionOf } from './chiefCalls';
import { drainQuantityQueue, letGoOfQuantityPhotos, type QuantityDrainResult } from './drain';
import { CHIEFS_ONLY, classifyQuantityFailure, type DevizLine, quantityOperationKey } from './quantityRules';
import {
  NOT_REFUSED,
  type QuantityEntry,
  type QuantityInput,
  type QuantityScope,
  type SiteOfUnsent,
  worksiteQuantitiesStore as store,
} from './worksiteQuantitiesStore';

export { currentQuantityScope, NOT_REFUSED, type QuantityDrainResult, type QuantityEntry, type QuantityInput };

/** The backend's answer for a site's estimate. There may be kinds that this version does not know. */
export interface FieldLinesAnswer {
  kind: string;
  /** Only with the kind "ready", as all that follows. */
  lines?: DevizLine[];
  /** Names the estimate in force. */
  versionLabel?: string;
  coverage?: string;
}

export type SiteLinesResult =
  | { source: 'server' | 'phone'; answer: FieldLinesAnswer; fetchedAt: number }
  | { source: 'refused'; message: string }
  | { source: 'none' };

/** What anybody has recorded on a site this month. */
export interface MonthQuantityEntry {
  _id: string;
  lineCode: string;
  quantityDeltaMilli: number;
  dayKey: string;
  recordedByName: string;
}

const SENT_STAYS_MS = 30 * 86_400_000;

/** Resolves once the phone has the quantity, with its photos; sending is another matter. */
export async function saveQuantityOnPhone(
  input: QuantityInput,
  operationKey = quantityOperationKey(),
): Promise<QuantityEntry> {
  return keep(operationKey, input, async (...kept) => (await store.enqueue(...kept)).row);
}

/** Whatever fails leaves the refused one and its photos in place. */
export async function resendRefusedQuantity(
  refusedKey: string,
  corrected: QuantityInput,
  operationKey = quantityOperationKey(),
): Promise<QuantityEntry> {
  try {
    return await keep(operationKey, corrected, async (scope, ...kept) => {
      const { row, freedPhotos } = await store.replaceRejected(scope, refusedKey, ...kept);
      await letGoOfQuantityPhotos(freedPhotos);
      return row;
    });
  } catch (error) {
    // Its photos went with it, and are missed before it is.
    const scope = currentQuantityScope();
    if (scope && (await store.read(scope, refusedKey))?.state !== 'rejected') throw new Error(NOT_REFUSED);
    throw error;
  }
}

async function keep(
  operationKey: string,
  input: QuantityInput,
  storeRow: (scope: QuantityScope, operationKey: string, quantity: QuantityInput) => Promise<QuantityEntry>,
): Promise<QuantityEntry> {
  const scope = currentQuantityScope();
  if (!scope) throw noSessionError();
  // A late tap, or a second screen with the same form. The photos of the first saving may be gone already.
  const saved = await store.read(scope, operationKey);
  if (saved) return saved;
  const photoUris = await Promise.all(input.photoUris.map(keepCapture));
  for (const uri of photoUris) {
    if (!(await files.exists(uri))) throw new Error(PHOTO_GONE);
    if (!isKept(uri)) throw new Error('quantity_photo_not_kept');
  }
  return storeRow(scope, operationKey, { ...input, photoUris });
}

export async function removeRefusedQuantity(operationKey: string): Promise<void> {
  const scope = currentQuantityScope();
  if (scope) await letGoOfQuantityPhotos(await store.removeRejected(scope, operationKey));
}

/** Newest first, in any state. */
export async function listPhoneQuantities(projectId: string): Promise<QuantityEntry[]> {
  const scope = currentQuantityScope();
  return scope ? store.listForProject(scope, projectId) : [];
}

/** The chief may have left them since, or the phone not know his sites, and he must still see what became of his work. */
export async function listSitesOfUnsentQuantities(): Promise<SiteOfUnsent[]> {
  const scope = currentQuantityScope();
  return scope ? store.listSitesOfUnsent(scope) : [];
}

export async function countPhoneQuantitiesWaiting(): Promise<number> {
  const scope = currentQuantityScope();
  return scope ? store.countPending(scope) : 0;
}

/** Never rejects: without an answer of the server, the last one that the phone kept stands in. */
export async function loadSiteLines(projectId: string): Promise<SiteLinesResult> {
  const scope = currentQuantityScope();
  if (!scope) return { source: 'refused', message: CHIEFS_ONLY };
  try {
    const sentBefore = await store.listForProject(scope, projectId).catch(() => []);
    const answer = await callNow<FieldLinesAnswer>(
      requireSessionOf(scope),
      'worksiteQuantitiesSession:listFieldLinesForSession',
      { projectId },
      'query',
    );
    // The phone's idea of the office's time can be seconds late, and what was just sent would count twice.
    const counted = sentBefore.map(({ serverRecordedAt }) => serverRecordedAt ?? 0);
    const fetchedAt = officeTime.told(Math.max(officeTime.now(), ...counted));
    await store.cacheLines(scope, projectId, answer, fetchedAt).catch(() => undefined);
    return { source: 'server', answer, fetchedAt };
  } catch (error) {
    const { kind, message } = classifyQuantityFailure(error);
    if (kind !== 'retry') return { source: 'refused', message };
    const kept = await store.readLines<FieldLinesAnswer>(scope, projectId).catch(() => null);
    return kept ? { source: 'phone', answer: kept.payload, fetchedAt: kept.fetchedAt } : { source: 'none' };
  }
}

/** Of a month "YYYY-MM"; null when it cannot be told. */
export async function loadMonthEntries(
  projectId: string,
  periodKey: string,
): Promise<{ page: MonthQuantityEntry[] } | null> {
  const scope = currentQuantityScope();
  if (!scope) return null;
  const question = { projectId, periodKey };
  return callNow<{ page: MonthQuantityEntry[] }>(
    requireSessionOf(scope),
    'worksiteQuantitiesSession:listQuantitiesForSession',
    question,
    'query',
  ).catch(() => null);
}

/** Null for everybody but a site chief. Rejects when the phone's own store fails. */
export async function drainWorksiteQuantities({ force = false } = {}): Promise<QuantityDrainResult | null> {
  const scope = currentQuantityScope();
  if (!scope) return null;
  await store.pruneSent(scope, officeTime.now() - SENT_STAYS_MS);
  return drainQuantityQueue(scope, force);
}
