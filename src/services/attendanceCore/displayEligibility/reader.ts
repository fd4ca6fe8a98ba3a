/*
 * Turns the projection that the snapshot coordinator has cached into a position that may be
 * displayed now, or null. The input object supplies the sources: a read takes the context, the
 * projection and then the context again, and goes on only when both contexts give the same key.
 * Eligibility and the fix are then worked out from that projection. The observer compares the same
 * two keys with its own later contexts, so a change of what they are made of ends a display there
 * too. No state is kept here between calls.
 */
import type { AttendanceCoreUiProjection } from '#platform/attendanceCore';
import { attempt } from '@/utils/attempt';
import { isAttendanceCoreNativeAvailable } from '../module';
import { attendanceCorePartner } from '../partners';
import {
  getAttendancePrivacyNow,
  getAttendanceSensingEligibility,
  subscribeAttendanceSensingPrivacy,
} from '../sensingPrivacy';
import { attendanceCoreSnapshotCoordinator, readAttendanceDisplayScope } from '../snapshotCoordinator';
import {
  type DisplayEligibility,
  getPontajNativeDisplayFix,
  getPontajNativeDisplayProject,
  type NativeDisplayContext,
  type NativeDisplayFix,
  type NativeDisplayOwner,
  resolvePontajNativeDisplayEligibility,
} from './decisions';
import type { DisplayPosition } from './position';

/** For whom a position is asked; what is left out means whoever is signed in. */
export interface NativeDisplayFilter {
  companyId?: string | null;
  workerId?: string | null;
  sessionGeneration?: number | null;
}

export interface NativeDisplayInput {
  available(): boolean;
  readContext(): NativeDisplayContext;
  readCachedProjection(context: NativeDisplayContext): AttendanceCoreUiProjection | null;
  readEligibility(owner: NativeDisplayOwner, projectId: string | null): DisplayEligibility;
  subscribe(listener: () => void): () => void;
}

/**
 * What one successful read found. The cutoff was still ahead of the context's clock at that
 * moment, but it does not carry the age limit of the fix, which the observer applies itself. The
 * keys let a holder find out later whether the display still belongs to the present context.
 */
export interface NativeDisplay {
  fix: NativeDisplayFix;
  cutoffAt: number;
  ownerKey: string;
  contextKey: string;
}

export function createNativeDisplayInput(filter: NativeDisplayFilter): NativeDisplayInput {
  // Only null and undefined leave a field open; 0 or an empty string is compared like any other
  // value.
  const isAsked = (asked: unknown, actual: unknown) => asked === null || asked === undefined || asked === actual;
  return {
    available: isAttendanceCoreNativeAvailable,
    readContext() {
      const { companyId, workerId, sessionGeneration, consent } = readAttendanceDisplayScope();
      // A mismatch does not fail: it turns consent off, so displayOwnerKey gives null and the read
      // stops before a projection is asked for. With workerId 'ana' asked and 'ion' signed in,
      // consent is false.
      const isMatch =
        isAsked(filter.companyId, companyId) &&
        isAsked(filter.workerId, workerId) &&
        isAsked(filter.sessionGeneration, sessionGeneration);
      return {
        owner: { companyId, workerId },
        sessionGeneration,
        consent: consent && isMatch,
        config: attendanceCorePartner('pontajModeService').getConfig(),
        now: getAttendancePrivacyNow(),
      };
    },
    readCachedProjection: ({ owner, sessionGeneration, consent, config }) =>
      attendanceCoreSnapshotCoordinator.getCachedProjection({
        ...owner,
        sessionGeneration,
        consent,
        policyRevision: config.privacyPolicy?.revision ?? null,
      }),
    readEligibility: (owner, projectId) => getAttendanceSensingEligibility({ ...owner, projectId }),
    subscribe: subscribeAttendanceSensingPrivacy,
  };
}

/** The sign-in for which something is displayed; null where nothing may be. */
export function displayOwnerKey({ owner, sessionGeneration, consent }: NativeDisplayContext): string | null {
  const { companyId, workerId } = owner;
  const isComplete = companyId && workerId && consent && Number.isFinite(sessionGeneration);
  // Company 'c1', worker 'ana' and generation 3 give ["c1","ana",3]; generation 0, null or NaN
  // gives null. The JSON form keeps the parts apart whatever characters the ids hold.
  return isComplete && Number(sessionGeneration) > 0 ? JSON.stringify([companyId, workerId, sessionGeneration]) : null;
}

/** Everything that ends a display when it changes. */
export function displayContextKey(context: NativeDisplayContext): string | null {
  const ownerKey = displayOwnerKey(context);
  const revision = context.config.privacyPolicy?.revision;
  // The clock must be usable, but it stays out of the key: with it, two reads a moment apart would
  // not match.
  if (!ownerKey || !Number.isFinite(context.now) || context.now <= 0 || typeof revision !== 'string') return null;
  return JSON.stringify([ownerKey, revision, context.config.privacyDutyStop ?? null]);
}

/**
 * Both limits are included, and NaN fails the comparisons, so it counts as off the earth.
 */
function isOnEarth({ latitude, longitude }: NativeDisplayFix): boolean {
  return Math.abs(latitude) <= 90 && Math.abs(longitude) <= 180;
}

function read(input: NativeDisplayInput): NativeDisplay | null {
  if (!input.available()) return null;
  const before = input.readContext();
  const contextKey = displayContextKey(before);
  if (!contextKey) return null;
  const projection = input.readCachedProjection(before);
  // From here on the second context is used, so the fix and the cutoff are judged by the later
  // clock.
  const context = input.readContext();
  // The worker may have changed between the two: the position would be the earlier one's.
  if (!projection || !input.available() || displayContextKey(context) !== contextKey) return null;

  const base = input.readEligibility(context.owner, getPontajNativeDisplayProject(projection, context.owner));
  const eligibility = resolvePontajNativeDisplayEligibility({ ...context, projection, base });
  const fix = getPontajNativeDisplayFix(projection, eligibility, context.now);
  const { cutoffAt } = eligibility;
  // A cutoff equal to now is already over: 1000 at now 1000 gives null. The negated comparison
  // refuses NaN as well, which a plain <= would let through.
  if (!fix || !isOnEarth(fix) || cutoffAt === null || !(cutoffAt > context.now)) return null;
  // The owner key can't be null here, because the context key that has just matched is built only
  // from a complete one.
  return { fix, cutoffAt, ownerKey: displayOwnerKey(context)!, contextKey };
}

/** The position that the native core lets the worker see now. Never fails. */
export function readNativeAttendanceDisplay(input: NativeDisplayInput): NativeDisplay | null {
  return attempt(() => read(input)) ?? null;
}

/**
 * Answers once and does not watch the cutoff, so whoever keeps the position has to ask again.
 * Altitude and heading are always null.
 */
export async function getNativeAttendanceDisplayLocation(
  filter: NativeDisplayFilter = {},
): Promise<DisplayPosition | null> {
  const display = readNativeAttendanceDisplay(createNativeDisplayInput(filter));
  if (!display) return null;
  const { at, latitude, longitude, accuracyM, speedMps } = display.fix;
  return {
    timestamp: at,
    coords: {
      latitude,
      longitude,
      accuracy: accuracyM ?? null,
      altitude: null,
      altitudeAccuracy: null,
      heading: null,
      speed: speedMps ?? null,
    },
  };
}
