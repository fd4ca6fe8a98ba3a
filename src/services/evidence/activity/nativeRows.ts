/*
 * Gives the snapshot and segment passes one reading of the native module's entries. It separates
 * real rows from markers that only move the cursor, settles which company and worker a row belongs
 * to, and translates page keys to and from the module's own member names.
 */
import type { CompleteSession } from '@/store/signedIn';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { asRecord, cleanText, isIdentifier, isWhole, type PageKey } from '../values';
import type { ActivityPendingPage, NativeActivityPageEntry, NativeActivityPendingRow } from './types';

/**
 * Exactly one of the two members is null, so callers may test either.
 */
export type CompanyScope =
  | { companyId: string; errorCode: null }
  | { companyId: null; errorCode: 'activity_company_scope_missing' | 'activity_company_scope_mismatch' };

/** Null for an entry that only moves the cursor. */
export function projectActivityPendingPageRow(entry: unknown): NativeActivityPendingRow | null {
  if (!isRecord(entry)) throw new Error('activity_scan_row_invalid');
  if (!('scanSkipOnly' in entry)) {
    // A payload that is no record becomes an empty one, so later code can read its members without
    // a guard. The other members are taken over unchecked.
    return { ...(entry as unknown as NativeActivityPendingRow), payload: asRecord(entry.payload) ?? {} };
  }
  // The mere presence of `scanSkipOnly` leads here, so an entry with the value false is rejected
  // too, as is a marker with a fourth member.
  const isMarker =
    entry.scanSkipOnly === true &&
    Object.keys(entry).length === 3 &&
    isIdentifier(entry.outboxId, Number.POSITIVE_INFINITY) &&
    isWhole(entry.createdAt);
  if (!isMarker) throw new Error('activity_scan_skip_invalid');
  return null;
}

export function resolveNativeActivityCompanyScope(
  row: Pick<NativeActivityPendingRow, 'companyId' | 'company_id'>,
  payload: PlainRecord,
): CompanyScope {
  const [ofRow, ofPayload] = [row, payload].map((source) => cleanText(source.companyId ?? source.company_id));
  const companyId = ofRow ?? ofPayload;
  if (!companyId) return { companyId: null, errorCode: 'activity_company_scope_missing' };
  // The row's company comes first and the payload's only fills a gap. If both are given they must
  // agree: 'other' on the row against another id in the payload is a mismatch.
  if (ofPayload && ofPayload !== companyId) return { companyId: null, errorCode: 'activity_company_scope_mismatch' };
  return { companyId, errorCode: null };
}

export function workerOf({ payload }: NativeActivityPendingRow): string | undefined {
  return cleanText(payload.workerId) ?? cleanText(payload.worker_id);
}

/**
 * A row with an unsettled company yields null here and so does not match the session.
 */
export function isOwnedBy(row: NativeActivityPendingRow, { companyId, workerId }: CompleteSession): boolean {
  return resolveNativeActivityCompanyScope(row, row.payload).companyId === companyId && workerOf(row) === workerId;
}

export function keyOfEntry({ createdAt, outboxId }: NativeActivityPageEntry): PageKey {
  return { at: createdAt, id: outboxId };
}

export function pageAfter({ companyId, workerId }: CompleteSession, after: PageKey | null): ActivityPendingPage {
  return { companyId, workerId, after: after && { createdAt: after.at, outboxId: after.id } };
}
