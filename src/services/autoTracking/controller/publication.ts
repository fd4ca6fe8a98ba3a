/*
 * Carries each picture of the tracking to the snapshot store, the incident evaluation, the native
 * core, telemetry and the release evidence. Each receiver is an effect: watches() names the values
 * whose change makes it run again, and start() sends without waiting, with rejections caught on
 * the spot. Two of the effects compare the raw facts with the published snapshot and speak only
 * while the two differ in a way that matters. The registered evaluator is shared by the whole
 * module, while the count of failed evaluations belongs to one publication.
 */
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { type CompleteSession, captureCompleteSession } from '@/store/signedIn';
import { type Effect, Effects } from '@/utils/effects';
import type { PlainRecord } from '@/utils/plainData';
import {
  buildPublishedDiagnosticsFingerprint,
  type TrackingDiagnosticSnapshotV2,
  trackingDiagnosticSnapshotService,
} from '../trackingDiagnosticSnapshotService';
import type { SeamlessDiagnosticRecord } from './diagnostics';
import { readTrackingOwner } from './owner';

interface Publication {
  /** As the parts of the application tell it. */
  raw: SeamlessDiagnosticRecord;
  /**
   * Built from raw, yet its scope may say something else; the comparisons below tell the two
   * apart.
   */
  published: TrackingDiagnosticSnapshotV2;
}

type EvaluateIncidents = (sessionId: string, owner: CompleteSession) => Promise<void>;

/**
 * Stays undefined until it is registered, and until then no incident is looked for.
 */
let evaluateIncidents: EvaluateIncidents | undefined;

/** Handed over at the start of the application: looks for what keeps the signed-in worker's phone from recording. */
export function registerIncidentEvaluation(evaluate: EvaluateIncidents): void {
  evaluateIncidents = evaluate;
}

const save: Effect<Publication> = {
  name: 'save',
  // The snapshot itself is watched, not a fingerprint. TrackingStatus hands over the same object
  // until the raw facts change.
  watches: ({ published }) => [published],
  start({ published }) {
    trackingDiagnosticSnapshotService.saveSnapshot(published).catch(() => undefined);
    return undefined;
  },
};

function createIncidentEvaluation(): Effect<Publication> {
  // A failed evaluation is made again with the next picture, whatever that shows.
  let failures = 0;
  return {
    name: 'incidents',
    // Another session, a changed picture or an earlier failure each bring a new evaluation. The
    // session goes in as text, so that equal content counts as equal even if it is captured as a
    // new object.
    watches: ({ published }) => [
      JSON.stringify(captureCompleteSession()),
      buildPublishedDiagnosticsFingerprint(published),
      failures,
    ],
    start() {
      const owner = captureCompleteSession();
      // With nobody fully signed in there is no one to judge for. A later sign-in changes the
      // first watched value and brings the evaluation about.
      if (!owner) return undefined;
      // Worker 'ana' in session generation 3 gives 'tracking_runtime:ana:3'. If no evaluator is
      // registered, the optional call skips the catch as well.
      evaluateIncidents?.(`tracking_runtime:${owner.workerId}:${owner.sessionGeneration}`, owner).catch(() => {
        // This starts nothing by itself: the new count is noticed when the next picture is shown.
        failures += 1;
      });
      return undefined;
    },
  };
}

const tellNativeCore: Effect<Publication> = {
  name: 'native_core',
  // Availability is watched too, so a core that becomes available later is told a picture that has
  // not changed since.
  watches: ({ published }) => [isAttendanceCoreNativeAvailable(), buildPublishedDiagnosticsFingerprint(published)],
  start({ published }) {
    if (!isAttendanceCoreNativeAvailable()) return undefined;
    const metadata = {
      assignmentScopeStatus: published.assignmentScopeStatus,
      scopeTruth: published.scopeTruth,
      scopeSource: published.scopeSource,
      scopeMismatch: published.scopeMismatch,
      confirmedEmptySource: published.confirmedEmptySource,
      localGeofencedScopeCount: published.localGeofencedScopeCount,
      runtimeWorksitesCount: published.runtimeWorksitesCount,
      worksitesLoaded: published.worksitesLoaded,
      worksitesLoadedState: published.worksitesLoadedState,
      nativeSiteCacheCount: published.nativeSiteCacheCount,
      nativeArmedGeofenceCount: published.nativeArmedGeofenceCount,
      sitesCount: published.sitesCount,
      isProvisional: published.isProvisional,
    };
    attendanceCoreModule
      .refreshProviderRuntime({ reason: 'use_seamless_tracking_published_diagnostics', metadata })
      .catch(() => undefined);
    return undefined;
  },
};

/**
 * Puts both sides next to each other under separate names, so that a report shows what was raw and
 * what was published.
 */
function compare({ raw, published }: Publication) {
  return {
    rawAssignmentScopeStatus: raw.assignmentScopeStatus,
    publishedAssignmentScopeStatus: published.assignmentScopeStatus,
    rawScopeTruth: raw.scopeTruth,
    publishedScopeTruth: published.scopeTruth,
    rawLocalGeofencedScopeCount: raw.localGeofencedScopeCount,
    publishedLocalGeofencedScopeCount: published.localGeofencedScopeCount,
  };
}

/** Runs while a comparison has something to tell, and again whenever it tells something else. */
function whileTelling(
  name: string,
  compareBoth: (now: Publication) => PlainRecord | null,
  tell: (facts: PlainRecord) => void,
) {
  const effect: Effect<Publication> = {
    name,
    // The comparison builds a new object each time, so its text is watched. When the difference
    // goes, the text becomes 'null', and the same difference coming back is therefore told again.
    watches: (now) => [JSON.stringify(compareBoth(now))],
    start(now) {
      const facts = compareBoth(now);
      if (facts) tell(facts);
      return undefined;
    },
  };
  return effect;
}

const reportUpgrade = whileTelling(
  'upgrade',
  (now) => {
    const { raw, published } = now;
    const isSame =
      raw.assignmentScopeStatus === published.assignmentScopeStatus &&
      raw.scopeTruth === published.scopeTruth &&
      raw.localGeofencedScopeCount === published.localGeofencedScopeCount;
    // Only a published scope with sites is an upgrade. Raw 0 against published 2 is told; raw 2
    // against published 0 is not.
    if (isSame || published.localGeofencedScopeCount <= 0) return null;
    const { nativeSiteCacheCount, nativeArmedGeofenceCount } = raw;
    // The owner is part of the watched facts, so the same upgrade is told again for another
    // worker.
    const { workerId, companyId } = readTrackingOwner();
    return { workerId, companyId, metadata: { ...compare(now), nativeSiteCacheCount, nativeArmedGeofenceCount } };
  },
  (facts) => {
    const event = {
      ...facts,
      operationType: 'location_fix',
      mutation: 'useSeamlessTracking.diagnosticPublication',
      stage: 'assignment_scope_publication_upgraded',
      outcome: 'info',
    };
    criticalOperationTelemetryService.captureEvent(event).catch(() => undefined);
  },
);

const noteDivergence = whileTelling(
  'divergence',
  (now) => {
    const { raw, published } = now;
    const isPublishedReady = published.worksitesLoadedState === 'ready' && published.localGeofencedScopeCount > 0;
    // One of the three is enough. With a ready scope of 2 published sites, a raw status of
    // 'loading' diverges, but a raw count of 1 with the same truth does not, though it is told as
    // an upgrade.
    const isRawBehind =
      raw.assignmentScopeStatus === 'loading' ||
      raw.localGeofencedScopeCount <= 0 ||
      raw.scopeTruth !== published.scopeTruth;
    if (!isPublishedReady || !isRawBehind) return null;
    const { worksitesLoadedState, worksitesLoaded, nativeSiteCacheCount, nativeArmedGeofenceCount } = published;
    return {
      ...compare(now),
      worksitesLoadedState,
      worksitesLoaded,
      nativeSiteCacheCount,
      nativeArmedGeofenceCount,
    };
  },
  (facts) => {
    releaseRuntimeEvidenceService
      .append({ event: 'diagnostic_publication_divergence', ...facts })
      .catch(() => undefined);
  },
);

/** Carries each new picture of the tracking to those who need it, and to nobody twice. */
export function createPublication(): Effects<Publication> {
  // Built anew for each caller, so that one tracking's failures and watched values do not reach
  // another's.
  return new Effects(
    [save, createIncidentEvaluation(), tellNativeCore, reportUpgrade, noteDivergence],
    (effect, error) => console.error(`[useSeamlessTracking] Diagnostics not published to ${effect}:`, error),
  );
}
