import { files } from '#platform/files';
import { callNow } from '@/services/foundation/callNow';
import { letGo } from '@/services/foundation/captures';
import { uploadPhoto } from '@/services/foundation/photoUpload';
import { photoMimeType } from '@/services/mobileAgent/media/mimeTypes';
import { officeTime } from '@/utils/time';
import { requireSessionOf } from './chiefCalls';
import { classifyQuantityFailure, isDatedAhead, isUnheard, retryDelayMs } from './quantityRules';
import { createUnitCheck } from './unitCheck';
import {
  type QuantityEntry,
  type QuantityScope,
  READY_ROWS,
  worksiteQuantitiesStore as store,
} from './worksiteQuantitiesStore';

export interface QuantityDrainResult {
  sent: number;
  rejected: number;
  retrying: number;
  /** Why the rest of the rows was left for another time. */
  stopped: 'session' | 'blocked' | 'offline' | null;
  /** Goes with a stop. */
  message: string | null;
}

/** Stands for the storage id of a photo whose file was gone when its quantity left. */
export const MISSING_PHOTO = '';

const MOST_FURTHER_PASSES = 5;
const MUTATION_LIMIT_MS = 20_000;

interface Run {
  result: Promise<QuantityDrainResult>;
  isAskedAgain: boolean;
  isForced: boolean;
}

const runs = new Map<string, Run>();

/**
 * Sends what waits of one chief. Callers that come during a run share its result, and have it look once more. A forced
 * run takes also those rows whose next attempt is still to come.
 */
export function drainQuantityQueue(scope: QuantityScope, isForced: boolean): Promise<QuantityDrainResult> {
  const owner = `${scope.companyId}:${scope.workerId}`;
  const underWay = runs.get(owner);
  if (underWay) {
    underWay.isAskedAgain = true;
    underWay.isForced ||= isForced;
    return underWay.result;
  }
  const run = { isAskedAgain: false, isForced } as Run;
  runs.set(owner, run);
  run.result = runPasses(scope, run, () => runs.delete(owner));
  return run.result;
}

async function runPasses(scope: QuantityScope, run: Run, end: () => void): Promise<QuantityDrainResult> {
  try {
    let total = await drainOnce(scope, run.isForced);
    for (let passes = 0; run.isAskedAgain && !total.stopped && passes < MOST_FURTHER_PASSES; passes += 1) {
      run.isAskedAgain = false;
      const { sent, rejected, retrying, ...ending } = await drainOnce(scope, run.isForced);
      total = {
        sent: total.sent + sent,
        rejected: total.rejected + rejected,
        retrying: total.retrying + retrying,
        ...ending,
      };
    }
    return total;
  } finally {
    // In the same step as the last look at the flag, or a caller in between would be forgotten.
    end();
  }
}

async function drainOnce(scope: QuantityScope, isForced: boolean): Promise<QuantityDrainResult> {
  const result: QuantityDrainResult = { sent: 0, rejected: 0, retrying: 0, stopped: null, message: null };
  const rows = await rowsToSend(scope, isForced);
  const putBehind = new Set<QuantityEntry>();
  const checkUnit = createUnitCheck(scope);
  for (const row of rows) {
    if (row.quantityDeltaMilli < 0 && (await store.hasEarlierOfLine(row))) {
      // Ahead of what it corrects the backend would refuse it for good.
      if (!putBehind.has(row)) rows.push(row);
      putBehind.add(row);
      continue;
    }
    try {
      await checkUnit(row);
      await sendOne(scope, row);
      result.sent += 1;
    } catch (error) {
      const { kind, code, message } = classifyQuantityFailure(error);
      if (kind === 'session' || kind === 'blocked') return { ...result, stopped: kind, message };
      if (kind === 'rejected' || isDatedAhead(code, row.dayKey)) {
        await store.markRejected(row.operationKey, code, message);
        result.rejected += 1;
        continue;
      }
      await store.markRetry(row.operationKey, code, officeTime.now() + retryDelayMs(row.attemptCount));
      result.retrying += 1;
      if (isUnheard(code)) return { ...result, stopped: 'offline', message };
    }
  }
  return result;
}

/** What has failed lately goes last: rows that never get through must not fill each pass, nor stop it. */
async function rowsToSend(scope: QuantityScope, isForced: boolean): Promise<QuantityEntry[]> {
  const now = officeTime.now();
  const ready = await store.listReady(scope, now);
  if (!isForced) return ready;
  const waiting = await store.listReady(scope, Number.MAX_SAFE_INTEGER);
  const failedLately = waiting.filter(({ nextAttemptAt }) => nextAttemptAt !== null && nextAttemptAt > now);
  return [...ready, ...failedLately].slice(0, READY_ROWS);
}

/** Each step is stored before the next one, so that a send that breaks off goes on where it was. */
async function sendOne(scope: QuantityScope, row: QuantityEntry): Promise<void> {
  const { operationKey, projectId, lineCode, dayKey, quantityDeltaMilli, note, photoUris } = row;
  const storageIds = [...row.photoStorageIds];
  for (const [index, uri] of photoUris.entries()) {
    if (typeof storageIds[index] === 'string') continue;
    // A test that fails says nothing of the file: it passes on, and the row is tried again.
    const storageId = (await files.exists(uri)) ? await uploadQuantityPhoto(scope, projectId, uri) : MISSING_PHOTO;
    await store.setPhotoUploaded(operationKey, index, storageId);
    storageIds[index] = storageId;
  }
  const photoStorageIds = storageIds.filter(Boolean);
  const recorded = await callNow<{ entryId: string; recordedAt: number }>(
    requireSessionOf(scope),
    'worksiteQuantitiesSession:recordQuantityForSession',
    {
      ...{ projectId, lineCode, dayKey, quantityDeltaMilli, operationKey },
      ...(note && { note }),
      ...(photoStorageIds.length > 0 && { photoStorageIds }),
    },
    'mutation',
    MUTATION_LIMIT_MS,
  );
  await store.markSent(operationKey, recorded);
  await letGoOfQuantityPhotos(photoUris);
}

/** Answers the backend's storage id. */
async function uploadQuantityPhoto(scope: QuantityScope, projectId: string, uri: string): Promise<string> {
  const uploadUrl = await callNow<string>(
    requireSessionOf(scope),
    'worksiteQuantitiesSession:generatePhotoUploadUrlForSession',
    { projectId },
    'mutation',
    MUTATION_LIMIT_MS,
  );
  requireSessionOf(scope);
  return uploadPhoto({ uploadUrl, photo: uri, mimeType: photoMimeType(uri), errorPrefix: 'quantity_photo' });
}

/** Another quantity may have them, too. Never rejects. */
export async function letGoOfQuantityPhotos(uris: readonly string[]): Promise<void> {
  const inUse = await store.listPhotosInUse().catch(() => uris);
  await letGo(...uris.filter((uri) => !inUse.includes(uri)));
}
