/*
 * Adds time spans to the kept privacyPolicyHistory from two sources: a duty continuation confirmed
 * on the phone, and the server's answer about one day. Each source compares the record's company
 * and worker with the signed-in worker, and asks again after its wait whether that sign-in is
 * still in force. Both then hand a normalized grant to add, which changes the shared
 * configuration. A mismatch, a failed request or a failed write ends in false instead of an
 * exception, so true means that the grant has been stored.
 */
import type {
  AttendanceContinuationRule,
  AttendancePrivacyPolicy,
  DutyContinuationConfirmation,
} from '#platform/attendanceCore';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import {
  normalizeAttendancePrivacyPolicy,
  retainAttendancePrivacyHistory,
} from '@/services/attendanceCore/privacyPolicy';
import { withTokenOf } from '@/services/foundation/callAs';
import type { CompleteSessionOwner } from '@/store/authStore';
import { captureCompleteSession, isSignedIn, readSignedInWorker } from '@/store/signedIn';
import { isRecord } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { backendOrigin, fetchWithTimeout } from './backendRequest';
import type { WorkerConfiguration } from './configuration';

/**
 * The published rule, the rule passed in and the confirmation must agree on these fields. A field
 * left out of this list would go uncompared.
 */
const RULE_FIELDS = [
  'ruleReceiptId',
  'ruleRevision',
  'dutyId',
  'projectId',
  'baseIntervalId',
  'baseEndTsUtc',
  'earliestConfirmationTsUtc',
  'maxEndTsUtc',
] as const satisfies readonly (keyof AttendanceContinuationRule)[];

const CONFIRMATION_FIELDS = [
  ...RULE_FIELDS,
  'companyId',
  'workerId',
  'confirmedAt',
  'operationId',
  'idempotencyKey',
  'episodeId',
] as const satisfies readonly (keyof DutyContinuationConfirmation)[];

const OPERATION_ID = /^[A-Za-z0-9][\w.:-]{0,159}$/;
const DAY_KEY = /^\d{4}-\d{2}-\d{2}$/;

/**
 * Compares with ===, so it suits plain values and not nested objects. A missing other record gives
 * false, while a field that is undefined on both sides counts as equal.
 */
function agree<T>(fields: readonly (keyof T)[], one: T, other: T | null | undefined): boolean {
  return Boolean(other) && fields.every((field) => one[field] === other![field]);
}

function belongsTo(owner: CompleteSessionOwner, record: { companyId: string; workerId: string } | null): boolean {
  return record !== null && record.companyId === owner.companyId && record.workerId === owner.workerId;
}

/** Allows keeping on the phone what is captured in an extension that the server has not published yet. */
function grantOf(confirmation: DutyContinuationConfirmation): AttendancePrivacyPolicy | null {
  const { companyId, workerId, confirmedAt, operationId, dutyId, projectId, baseEndTsUtc, maxEndTsUtc } = confirmation;
  // The span starts at the later of the base end and the confirmation. With a base end of 1000 and
  // a maximum of 1500, confirming at 900 gives 1000 to 1500, and confirming at 1100 gives 1100 to
  // 1500.
  return normalizeAttendancePrivacyPolicy({
    version: 1,
    purpose: 'attendance_only',
    localOnly: true,
    companyId,
    workerId,
    revision: `native-continuation:${operationId}`,
    issuedAt: confirmedAt,
    validUntil: maxEndTsUtc,
    intervals: [
      {
        id: `continuation:${operationId}`,
        dutyId,
        projectId,
        startTsUtc: Math.max(baseEndTsUtc, confirmedAt),
        endTsUtc: maxEndTsUtc,
        source: 'authorized_extension',
        continuationOperationId: operationId,
      },
    ],
  });
}

/**
 * For operation a1 the key must read duty-continuation:a1. A confirmation at exactly maxEndTsUtc
 * is refused, because no time would be left for the grant to cover.
 */
function isSoundConfirmation(confirmation: DutyContinuationConfirmation): boolean {
  const { operationId, idempotencyKey, confirmedAt, earliestConfirmationTsUtc, maxEndTsUtc } = confirmation;
  return (
    OPERATION_ID.test(operationId) &&
    idempotencyKey === `duty-continuation:${operationId}` &&
    Number.isSafeInteger(confirmedAt) &&
    confirmedAt >= earliestConfirmationTsUtc &&
    confirmedAt < maxEndTsUtc
  );
}

/** Adds to what was allowed in the past, so that evidence of those hours can be kept. */
export class CaptureHistory {
  constructor(private readonly configuration: WorkerConfiguration) {}

  async retainContinuation(
    confirmation: DutyContinuationConfirmation | null | undefined,
    rule: AttendanceContinuationRule | null | undefined,
  ): Promise<boolean> {
    try {
      const owner = readSignedInWorker();
      const policy = normalizeAttendancePrivacyPolicy(this.configuration.config.privacyPolicy);
      if (!confirmation || !rule || !owner || !policy || policy.localOnly) return false;
      if (!belongsTo(owner, policy) || !belongsTo(owner, confirmation)) return false;
      // One and the same published rule has to match both arguments; two rules that match one each
      // are not enough.
      const isPublished = (published: AttendanceContinuationRule) =>
        agree(RULE_FIELDS, published, rule) && agree(RULE_FIELDS, published, confirmation);
      if (!policy.continuationRules?.some(isPublished)) return false;

      const native = await attendanceCoreModule.getAttendanceContinuationState();
      // The native module must hold the same confirmation, field by field. The sign-in is asked
      // again because another worker may have signed in during the wait.
      if (!agree(CONFIRMATION_FIELDS, confirmation, native.confirmation) || !isSignedIn(owner)) return false;
      const grant = isSoundConfirmation(confirmation) ? grantOf(confirmation) : null;
      if (!grant) return false;
      const stored = this.add(grant);
      // Listeners are told before the write is awaited, so they don't wait for the storage. If the
      // write then fails the answer is false, although they have been told.
      this.configuration.notify();
      await stored;
      return true;
    } catch {
      return false;
    }
  }

  async fetchDay(dayKey: string): Promise<boolean> {
    try {
      const owner = captureCompleteSession();
      const origin = backendOrigin();
      if (!DAY_KEY.test(dayKey) || !owner || !origin) return false;

      const url = `${origin}/api/mobile/config?captureDayKey=${encodeURIComponent(dayKey)}`;
      const response = await withTokenOf(owner, (token) => fetchWithTimeout(url, token));
      // An answer that is not ok leaves false here, which the record check below turns down; text
      // that is no JSON throws and ends in the catch.
      const body: unknown = response.ok && JSON.parse(response.text);
      if (!isRecord(body) || body.success !== true || !isRecord(body.capturePrivacyPolicy)) return false;
      const { historicalOnly, dayKey: answeredDay } = body.capturePrivacyPolicy;
      if (historicalOnly !== true || answeredDay !== dayKey) return false;

      const grant = normalizeAttendancePrivacyPolicy(body.capturePrivacyPolicy);
      if (!grant || !belongsTo(owner, grant) || !owner.isCurrent()) return false;
      // The end is exclusive, hence the one millisecond less: a span that ends at midnight in
      // Romania still belongs to the day before. A grant without intervals passes.
      const isWithinDay = grant.intervals.every(
        ({ startTsUtc, endTsUtc }) =>
          toRomaniaDateKey(startTsUtc) === dayKey && toRomaniaDateKey(endTsUtc - 1) === dayKey,
      );
      if (!isWithinDay) return false;
      await this.add(grant);
      return true;
    } catch {
      return false;
    }
  }

  private async add(grant: AttendancePrivacyPolicy): Promise<void> {
    // The history is read from the configuration handed to the callback, not from a copy taken
    // before the request, so entries added meanwhile are kept.
    await this.configuration.change((config) => ({
      ...config,
      privacyPolicyHistory: retainAttendancePrivacyHistory(config.privacyPolicyHistory, grant),
    }));
  }
}
