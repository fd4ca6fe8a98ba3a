/*
 * Turns untrusted records into configuration changes and merges the server's changes into the
 * configuration in force. A record first goes through sanitizeConfig, where each known field has a
 * rule that keeps, corrects or drops its value. The resulting partial change can then be tested
 * for emptiness or given to mergeServerConfig, which treats the end of duty and the privacy
 * history apart from the other fields. The functions keep no state and return new objects.
 */
import {
  normalizeAttendancePrivacyDutyStop,
  normalizeAttendancePrivacyPolicy,
  retainAttendancePrivacyHistory,
  sameAttendancePrivacyGrant,
  stopUnderNewPlan,
} from '@/services/attendanceCore/privacyPolicy';
import { isRecord, type PlainRecord, recordsOf } from '@/utils/plainData';
import type { AutomationLifecycle } from '../pontajConfigBuilder';
import type { PontajConfig, PontajMode } from './types';

const MODES: readonly PontajMode[] = [
  'full_auto',
  'scheduled_auto',
  'semi_auto',
  'manual',
  'gps_required',
  'supervisor_approval',
];

/**
 * Builds a new object at each call, so that no two configurations share the history array.
 */
export function defaultConfig(): PontajConfig {
  return {
    mode: 'full_auto',
    geofenceEnabled: true,
    geofenceRadius: 300,
    requirePhoto: false,
    requireNotes: false,
    autoCheckoutAfterMinutes: 480,
    allowWorkerOverride: true,
    notifyOnGeofenceEntry: true,
    notifyOnGeofenceExit: true,
    outsideScheduleBehavior: 'flag_not_block',
    autoCheckoutGracePeriodMs: 300_000,
    strictAssignmentScopeForAutoAttendance: false,
    assignmentScopeEmpty: false,
    assignmentScopeCount: null,
    iosAutoAttendance: null,
    iosManualAttendance: null,
    siteSnapshot: null,
    automationLifecycle: null,
    runtimePolicyMetadata: null,
    privacyPolicy: null,
    privacyDutyStop: null,
    privacyPolicyHistory: [],
    canSelfClock: true,
    requiresSupervisorApproval: false,
    lunchReturnGraceMinutes: null,
    sameSiteBreakGraceMs: null,
    runtimeAuthority: 'unified',
  };
}

/** Answers the value in the form in which it is kept, or undefined for one that is passed over. */
type Accept = (value: unknown) => unknown;

const flag: Accept = (value) => (typeof value === 'boolean' ? value : undefined);
/**
 * Fractions are kept as they are: 1.5 stays 1.5, while NaN and the text '5' are passed over.
 */
const numberOrNull: Accept = (value) => (value === null || Number.isFinite(value) ? value : undefined);
const recordOrNull: Accept = (value) => (value === null || isRecord(value) ? value : undefined);
const oneOf =
  (...words: readonly string[]): Accept =>
  (value) =>
    words.find((word) => word === value);
/**
 * Rounds first and limits afterwards: within 1 to 24, 0.4 becomes 0 and then 1. A number out of
 * range is corrected, but anything that is no finite number is passed over.
 */
const wholeWithin =
  (min: number, max: number): Accept =>
  (value) =>
    Number.isFinite(value) ? Math.min(Math.max(Math.round(value as number), min), max) : undefined;

/**
 * Replaces the authority by 'unified' and removes the one blocking code that would contradict it;
 * other codes stay in their order. Codes that are no array become an empty list.
 */
function unifiedLifecycle(value: unknown): unknown {
  if (!isRecord(value)) return value === null ? null : undefined;
  const codes: unknown[] = Array.isArray(value.blockedReasonCodes) ? value.blockedReasonCodes : [];
  return {
    ...value,
    runtimeAuthority: 'unified',
    blockedReasonCodes: codes.filter((code) => code !== 'runtime_authority_not_unified'),
  } as Partial<AutomationLifecycle>;
}

const isSite = ({ candidateId, name }: PlainRecord) => typeof candidateId === 'string' && typeof name === 'string';

/**
 * The type demands a rule for each configuration field but runtimeAuthority, so a new field
 * doesn't compile until its rule is written here.
 */
const FIELDS: Record<keyof Omit<PontajConfig, 'runtimeAuthority'>, Accept> = {
  mode: oneOf(...MODES),
  geofenceEnabled: flag,
  geofenceRadius: wholeWithin(20, 2000),
  requirePhoto: flag,
  requireNotes: flag,
  autoCheckoutAfterMinutes: wholeWithin(5, 1440),
  allowWorkerOverride: flag,
  notifyOnGeofenceEntry: flag,
  notifyOnGeofenceExit: flag,
  outsideScheduleBehavior: oneOf('block', 'flag_not_block'),
  autoCheckoutGracePeriodMs: wholeWithin(1000, 43_200_000),
  gpsRequired: flag,
  maxShiftHours: wholeWithin(1, 24),
  strictAssignmentScopeForAutoAttendance: flag,
  assignmentScopeEmpty: flag,
  assignmentScopeCount: numberOrNull,
  iosAutoAttendance: recordOrNull,
  iosManualAttendance: recordOrNull,
  // Entries without a text candidateId and name are dropped one by one; null is kept, and a value
  // of another kind is passed over.
  siteSnapshot: (value) => (Array.isArray(value) ? recordsOf(value).filter(isSite) : value === null ? null : undefined),
  automationLifecycle: unifiedLifecycle,
  runtimePolicyMetadata: recordOrNull,
  privacyPolicy: normalizeAttendancePrivacyPolicy,
  // A stop that cannot be read still stops.
  privacyDutyStop: (value) =>
    (value ?? null) === null ? null : (normalizeAttendancePrivacyDutyStop(value) ?? { invalid: true }),
  privacyPolicyHistory: (value) => retainAttendancePrivacyHistory(value),
  canSelfClock: flag,
  requiresSupervisorApproval: flag,
  lunchReturnGraceMinutes: numberOrNull,
  sameSiteBreakGraceMs: numberOrNull,
};

/** The usable fields of an untrusted record. A field left out keeps the value that is in force. */
export function sanitizeConfig(input: unknown): Partial<PontajConfig> {
  const record = isRecord(input) ? input : {};
  // Presence is what counts, not the value: a privacyDutyStop present as undefined becomes null,
  // while an absent one yields no field at all.
  const usable = Object.entries(FIELDS)
    .filter(([name]) => Object.hasOwn(record, name))
    .map(([name, accept]) => [name, accept(record[name])])
    .filter(([, value]) => value !== undefined);
  return { ...Object.fromEntries(usable), runtimeAuthority: 'unified' };
}

/**
 * sanitizeConfig adds runtimeAuthority even when nothing else was usable, so that name alone is no
 * change. A record with only an unknown mode is therefore empty.
 */
export function isEmptyChange(change: Partial<PontajConfig>): boolean {
  return Object.keys(change).every((name) => name === 'runtimeAuthority');
}

/** The server decides everything but the worker's own end of duty and what was allowed in the past. */
export function mergeServerConfig(current: PontajConfig, incoming: Partial<PontajConfig>): PontajConfig {
  const { privacyDutyStop, privacyPolicy, privacyPolicyHistory } = current;
  const merged = {
    ...current,
    ...incoming,
    privacyDutyStop: stopUnderNewPlan(privacyDutyStop, privacyPolicy, privacyPolicyHistory, incoming.privacyPolicy),
  };
  const isNewGrant =
    Object.hasOwn(incoming, 'privacyPolicy') &&
    !sameAttendancePrivacyGrant(incoming.privacyPolicy, current.privacyPolicy);
  // The policy being replaced goes into the history, and a history in the incoming record is not
  // used. When r2 replaces r1, r1 is added; r2 sent again with only a later issue time adds
  // nothing.
  const history = retainAttendancePrivacyHistory(
    current.privacyPolicyHistory,
    ...(isNewGrant ? [current.privacyPolicy] : []),
  );
  // When the new policy is null, the old one still tells whose history this is, and entries of
  // other workers are left out. With neither policy the history stays whole.
  const owner = merged.privacyPolicy ?? current.privacyPolicy;
  merged.privacyPolicyHistory = owner
    ? history.filter(({ companyId, workerId }) => companyId === owner.companyId && workerId === owner.workerId)
    : history;
  return merged;
}

/** True when a stored configuration alone tells how the worker's attendance is recorded. */
export function isDecisive(stored: PlainRecord): boolean {
  const { mode, automationLifecycle, assignmentScopeEmpty } = stored;
  // A privacyPolicy that is present counts even when it is null.
  return (
    Object.hasOwn(stored, 'privacyPolicy') ||
    mode === 'manual' ||
    (isRecord(automationLifecycle) && automationLifecycle.kind === 'manual_only') ||
    assignmentScopeEmpty === true
  );
}
