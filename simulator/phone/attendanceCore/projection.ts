/*
 * Assembles the snapshot from which the application learns what the core knows and is doing.
 * Session, presence, last transition, outbox rows and latest fix are gathered first, then combined
 * into one object, so related fields rest on the same readings. A blocking reason affects several
 * of them at once. Site geometry has one common form, used both for the session's starting site
 * and for the separate site list.
 */
import type {
  AttendanceCoreUiProjection,
  NativeActiveSession,
  NativeSiteGeometry,
} from '@/platform/attendanceCore/attendanceCore.types';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import type { OpenSession } from './attendance';
import type { Site } from './configuration';
import { metresOutside } from './geometry';
import type { CoreParts } from './parts';

/**
 * An older fix is withheld altogether, and with it the candidate site and the mismatch distance.
 */
const LONGEST_DISPLAYED_FIX_AGE_MS = 60_000;
/**
 * Worst first, because the search below stops at the first state that occurs.
 */
const MATERIALIZATION_ORDER = ['failed_terminal', 'stalled', 'pending'] as const;

function geometryOf(site: Site): NativeSiteGeometry {
  // The presence of a polygon alone decides the type. The centroid is the site's own latitude and
  // longitude, not computed from the polygon.
  const { latitude, longitude, radius, polygon } = site;
  return {
    type: polygon ? 'polygon' : 'circle',
    latitude,
    longitude,
    radius,
    polygon,
    centroidLatitude: latitude,
    centroidLongitude: longitude,
  };
}

export function siteCacheGeometries(sites: Site[]): Record<string, unknown>[] {
  return sites.map((site) => ({
    siteId: site.siteId,
    siteName: site.name,
    runtimeCandidateKey: site.key,
    candidateId: site.candidateId,
    candidateRole: site.role,
    projectId: site.projectId,
    projectName: site.projectName,
    finalGeometry: geometryOf(site),
  }));
}

function publishSession(session: OpenSession, state: string): NativeActiveSession {
  // Without a site the candidate and geometry fields are absent, not null. The links are spread
  // last, so they win where a name occurs twice.
  const { owner, site, checkIn, links } = session;
  return {
    state,
    operationalState: 'active',
    companyId: owner.companyId,
    workerId: owner.workerId,
    sessionGeneration: owner.sessionGeneration,
    siteId: session.siteId,
    siteName: session.siteName,
    runtimeSiteName: session.siteName,
    projectId: session.projectId,
    projectName: session.projectName,
    startedAt: checkIn.at,
    checkInTs: checkIn.at,
    checkInTime: checkIn.at,
    dateKey: toRomaniaDateKey(checkIn.at),
    operationId: session.operationId,
    sessionId: session.sessionId,
    triggerReason: session.triggerReason,
    automationLifecycleKind: session.automationLifecycleKind,
    boundaryPhase: session.boundaryPhase,
    ...(site
      ? {
          runtimeCandidateKey: site.key,
          candidateId: site.candidateId,
          candidateRole: site.role,
          startedSiteGeometry: { siteName: site.name, finalGeometry: geometryOf(site) },
        }
      : {}),
    ...links,
  };
}

/** What keeps the core from deciding by itself, most important first. */
function blockingReason({ configuration, sensing, surroundings, recovery, time }: CoreParts): [string, string] | null {
  // The first match is returned and the rest stay unreported: with consent missing and location
  // switched off, the application hears only of the consent until that is settled.
  const permissions = surroundings.permissions();
  if (recovery.holds.isHeld()) return ['restore_hold', 'Attendance waits for a restore to end'];
  if (!configuration.owner) return ['worker_scope_missing', 'Nobody is configured'];
  if (!configuration.hasConsent) return ['consent_missing', 'Tracking consent is missing'];
  if (!permissions.locationServices) return ['location_services_disabled', 'Location is switched off'];
  if (!permissions.foreground) return ['permission_foreground_missing', 'Location permission is missing'];
  if (time.now() === null) return ['trusted_time_unavailable', 'The server time is not known yet'];
  if (!sensing.isPermitted()) return ['privacy_sensing_paused', 'Outside the authorised hours'];
  return null;
}

export function buildProjection(core: CoreParts): AttendanceCoreUiProjection {
  const { configuration, attendance, sensing, time, outbox, lookout, reconciliation } = core;
  const { owner } = configuration;
  const { config, timing, workerContextEpoch } = configuration.value;
  const session = reconciliation.shownSession();
  const presence = attendance.presence(owner);
  // Read once, so that the check-in and check-out countdowns start from the same moment.
  const now = time.moment().at;
  const permission = sensing.permission();

  // Without an owner no rows are counted, even if the outbox still holds some.
  const unresolved = owner ? outbox.unresolved(owner.workerId) : [];
  const transition = attendance.recentTransition(owner);
  // Looked up in the whole outbox, because a row that is already done no longer appears among the
  // unresolved ones.
  const transitionRow = transition?.operationId ? outbox.find(transition.operationId) : undefined;
  const transitionState = transitionRow && outbox.materializationState(transitionRow);
  const states = [...unresolved.map((row) => outbox.materializationState(row)), transitionState];
  // One pending and one stalled row give stalled. If nothing is open, the transition's own state
  // remains, which is then done; with no row for it either, the result is clean.
  const materialization = MATERIALIZATION_ORDER.find((state) => states.includes(state)) ?? transitionState ?? 'clean';

  const { arrival, departure } = presence;
  // Null exactly when there is no session, which the non-null assertion in activeSession below
  // relies on.
  const state = session ? reconciliation.stateOf(session) : null;
  const fix = lookout.lastFix;
  // Measured on the elapsed clock, so changing the phone's time neither ages nor refreshes a fix.
  const fixAge = fix ? time.elapsed() - fix.elapsedMs : null;
  const shown = fix && fixAge !== null && fixAge <= LONGEST_DISPLAYED_FIX_AGE_MS ? fix : null;
  const candidate = shown?.candidate ?? null;
  // Requires that the worker was seen at the site; somebody who never was there is not reported as
  // having left it.
  const isElsewhere = departure !== null && session?.wasSeenThere === true;
  const blocking = blockingReason(core);
  // While this is null no pending check-out is shown, even if a departure has been noticed.
  const exitDeadline = lookout.exitDeadline();

  // trackingEnabled and manualFallbackRequired are exact opposites, whereas triageClass looks at
  // the blocking reason alone: in manual mode with nothing blocking, the fallback is required and
  // the class is still healthy. A pending check-in needs the absence of a session and a pending
  // check-out needs one, so they never appear together. With a dwell of 120,000 and an arrival
  // 50,000 ago, 70,000 remain; both countdowns stop at 0. A transition whose row is not found
  // counts as done.
  return {
    trackingEnabled: configuration.isAutomatic && blocking === null,
    mode: config.mode ?? 'manual',
    companyId: owner?.companyId ?? null,
    workerId: owner?.workerId ?? null,
    workerContextEpoch,
    automationLifecycleKind: configuration.lifecycle.kind,
    activeSession: session && {
      ...publishSession(session, state!),
      materializationState: session.operationId === transition?.operationId ? (transitionState ?? null) : null,
    },
    activeSessionState: state,
    state,
    liveGpsCandidateSiteId: candidate?.siteId ?? null,
    liveGpsCandidateSiteName: candidate?.siteName ?? null,
    activeSessionMismatch: isElsewhere,
    mismatchStartedAt: isElsewhere ? departure.since : null,
    mismatchReason: isElsewhere ? (candidate ? 'at_other_site' : 'outside_site') : null,
    mismatchDistanceMeters:
      isElsewhere && shown && session.site ? Math.max(0, Math.round(metresOutside(session.site, shown))) : null,
    pendingCheckIn:
      arrival && !session
        ? {
            siteId: arrival.site.siteId,
            siteName: arrival.site.name,
            pendingSince: arrival.since,
            requiredDwellMs: timing.checkInDwellMs,
            remainingDwellMs: Math.max(0, arrival.since + timing.checkInDwellMs - now),
            evidenceConclusive: true,
          }
        : null,
    pendingCheckOut:
      session && departure && exitDeadline !== null
        ? {
            siteId: session.siteId,
            siteName: session.siteName,
            pendingSince: departure.since,
            evidenceCount: departure.sightings,
            requiredEvidenceCount: timing.outsideConsecutiveThreshold,
            requiredOutsideDurationMs: exitDeadline - departure.since,
            remainingMs: Math.max(0, exitDeadline - now),
          }
        : null,
    pendingExitDeadline: exitDeadline,
    recentTransition: transition && { ...transition, materializationState: transitionState ?? 'done' },
    nativeMaterializationState: materialization,
    closeGuard: reconciliation.closeGuard(owner),
    blockingReasonCode: blocking?.[0] ?? null,
    blockingReasonMessage: blocking?.[1] ?? null,
    manualFallbackRequired: !configuration.isAutomatic || blocking !== null,
    siteName: session?.siteName ?? candidate?.siteName ?? null,
    lastDecisionAt: transition ? (transition.checkOutTs ?? transition.checkInTs ?? null) : null,
    triageClass: blocking ? 'manual_only' : 'healthy',
    privacySensingPermission: permission,
    lastEvaluatedFix: shown && {
      latitude: shown.latitude,
      longitude: shown.longitude,
      accuracyM: shown.accuracyM,
      speedMps: shown.speedMps,
      ageMs: fixAge,
    },
    pendingOperationCount: unresolved.length,
    pendingOperationIds: unresolved.map(({ operationId }) => operationId),
  };
}
