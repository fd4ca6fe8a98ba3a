/*
 * Lets the chief of a site see the estimate's lines and the quantities booked on them, and book
 * more, with photos. A correction is a further entry with a negative delta; no earlier entry is
 * changed. Photos are uploaded first, under a purpose that names the site, and recording then
 * accepts them by their ids. Recording answers a repeat from the stored entry, goes through its
 * refusals and writes last.
 */
import { v } from 'convex/values';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { mutation, query, refusal } from '../define';
import { isOnSite } from '../rules/access';
import { estimateInForce, executedOf } from '../rules/estimates';
import { requireSession } from '../rules/sessions';
import type { Document, Reader } from '../store';

const OF_SITE = { sessionToken: v.string(), projectId: v.string() };
const MOST_LINES = 500;
const MOST_ENTRIES = 50;
const MOST_PHOTOS = 5;
const SHORTEST_REASON = 8;

/** One site that is not his is no reason to hold back what he did on another. */
function requireSite(db: Reader, chief: Document<'workers'>, projectId: string, at?: number): void {
  if (chief.role !== 'sef_santier') {
    throw refusal('worksite_quantity_session_forbidden', 'Cantitățile din deviz le trece șeful de șantier.');
  }
  if (!isOnSite(db, chief, projectId, at)) {
    throw refusal('worksite_quantity_site_forbidden', 'Nu mai ești trecut pe acest șantier.');
  }
}

/**
 * Used on both sides, when the upload is opened and when the photo is checked; were they to
 * differ, the photos would be refused.
 */
const purposeOf = (projectId: string) => `quantity:${projectId}`;

export const listFieldLinesForSession = query({
  args: OF_SITE,
  run(context, { sessionToken, projectId }) {
    const { db } = context;
    requireSite(db, requireSession(context, sessionToken).worker, projectId);
    const estimate = estimateInForce(db, projectId);
    if (!estimate) return { kind: 'no_deviz' };
    // Cut before mapping, so the executed amount is worked out for 500 lines at most.
    const lines = estimate.lines
      .slice(0, MOST_LINES)
      .map((line) => ({ ...line, executedMilli: executedOf(db, projectId, line.lineCode) }));
    const coverage = lines.length < estimate.lines.length ? 'partial' : 'complete';
    return { kind: 'ready', versionLabel: estimate.versionLabel, coverage, lines };
  },
});

export const listQuantitiesForSession = query({
  args: { ...OF_SITE, periodKey: v.string() },
  run(context, { sessionToken, projectId, periodKey }) {
    const { db } = context;
    requireSite(db, requireSession(context, sessionToken).worker, projectId);
    // Days are texts in the form YYYY-MM-DD, so a key in the form YYYY-MM picks out its month.
    const ofMonth = db.all('siteQuantities', (one) => one.projectId === projectId && one.dayKey.startsWith(periodKey));
    // Newest by the order of the rows, not by dayKey: a late entry for an early day still comes
    // first.
    const newest = ofMonth.reverse().slice(0, MOST_ENTRIES);
    const page = newest.map(({ _id, lineCode, quantityDeltaMilli, dayKey, workerId }) => ({
      ...{ _id, lineCode, quantityDeltaMilli, dayKey },
      recordedByName: db.get('workers', workerId)?.name ?? '',
    }));
    return { page };
  },
});

export const generatePhotoUploadUrlForSession = mutation({
  args: OF_SITE,
  run(context, { sessionToken, projectId }) {
    const { worker } = requireSession(context, sessionToken);
    // It may be of a day before he was moved.
    requireSite(context.db, worker, projectId, 0);
    return context.storage.uploadUrl({ workerId: worker._id, purpose: purposeOf(projectId) });
  },
});

export const recordQuantityForSession = mutation({
  args: {
    ...OF_SITE,
    lineCode: v.string(),
    dayKey: v.string(),
    quantityDeltaMilli: v.number(),
    note: v.optional(v.string()),
    photoStorageIds: v.optional(v.array(v.string())),
    operationKey: v.string(),
  },
  // The rest is stored as it stands, which is why the token and the photo ids are taken out by
  // name.
  run(context, { sessionToken, photoStorageIds = [], ...quantity }) {
    const { db, now } = context;
    const { worker } = requireSession(context, sessionToken);
    const { _id: workerId, companyId } = worker;
    const { projectId, lineCode, dayKey, quantityDeltaMilli, note = '', operationKey } = quantity;
    // Before all else: the answer to the first sending may have been lost, and much may have changed since.
    const known = db.first('siteQuantities', (one) => one.workerId === workerId && one.operationKey === operationKey);
    if (known) return { entryId: known._id, recordedAt: known.recordedAt };

    // Date.parse takes YYYY-MM-DD as midnight UTC, so he is judged by the day of the work, not by
    // the day of sending.
    requireSite(db, worker, projectId, Date.parse(dayKey));
    const refuseIf = (isWrong: boolean, code: string, message: string) => {
      if (isWrong) throw refusal(`worksite_quantity_${code}`, message);
    };
    refuseIf(operationKey.length < 8 || operationKey.length > 160, 'key_invalid', 'Cheia operației nu e bună.');
    refuseIf(!/^\d{4}-\d{2}-\d{2}$/.test(dayKey), 'day_invalid', 'Ziua nu e bună.');
    // Comparing as text gives the order of days only because the form was checked just before.
    // Today is the day in Romania, not in UTC.
    refuseIf(dayKey > toRomaniaDateKey(now), 'future', 'Ziua nu a venit încă. Verifică data telefonului.');
    // Keeps out fractions, NaN and infinities, which would spoil later sums.
    refuseIf(!Number.isSafeInteger(quantityDeltaMilli) || quantityDeltaMilli === 0, 'invalid', 'Cantitatea nu e bună.');
    // Without an estimate in force this is undefined, and the line is refused as unknown.
    const hasLine = estimateInForce(db, projectId)?.lines.some((line) => line.lineCode === lineCode);
    refuseIf(!hasLine, 'line_unknown', 'Articolul nu mai e în devizul în vigoare.');
    const isUnexplained = quantityDeltaMilli < 0 && note.trim().length < SHORTEST_REASON;
    refuseIf(isUnexplained, 'reason_required', 'Corecția are nevoie de un motiv.');
    // With 5000 booked, a delta of -5000 brings the line to 0 and passes, while -6000 gives -1000
    // and is refused.
    const total = executedOf(db, projectId, lineCode) + quantityDeltaMilli;
    refuseIf(total < 0, 'below_zero', 'Corecția scade mai mult decât s-a notat pe articol.');
    refuseIf(photoStorageIds.length > MOST_PHOTOS, 'too_many_photos', 'Cel mult 5 poze la o înregistrare.');
    const isOwnPhoto = (id: string) => {
      const file = db.get('storedFiles', id);
      // An id with no stored file fails as well; an empty list of photos passes.
      return file?.workerId === workerId && file.purpose === purposeOf(projectId);
    };
    refuseIf(!photoStorageIds.every(isOwnPhoto), 'photo_unknown', 'O poză nu a ajuns la birou.');

    const entry = db.insert('siteQuantities', { ...quantity, companyId, workerId, photoStorageIds, recordedAt: now });
    return { entryId: entry._id, recordedAt: entry.recordedAt };
  },
});
