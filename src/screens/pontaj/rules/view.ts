/*
 * Turns the facts about a worker, his phone and his sites into one object that the attendance
 * screen can draw. The automatic state comes first, because its blocking reason feeds the pause,
 * and the pause in turn feeds the GPS reading. Position and candidates then give the zone, which
 * goes into both the status line and the map model. Two flags derived from all this, isAutoIdle
 * and isResting, choose the card, and resolveMapHeight later reads the same flags, so card and
 * height agree. Nothing is kept between calls.
 */
import { resolvePontajGpsPresentation } from '@/components/pontaj/gpsPresentation';
import type { MapHeroPlaceholderKind } from '@/components/pontaj/MapHeroPlaceholder';
import type { MapStatusFacts } from '@/components/pontaj/mapStatus';
import { isHealthUnknown } from '@/services/attendanceCore/blockedState';
import type { DisplayEligibility, NativeDisplayFix } from '@/services/attendanceCore/displayEligibility';
import type { PontajConfig } from '@/services/attendanceMode/pontajModeService';
import type { ReadState } from '@/services/foundation/readState';
import type { ProjectRecord } from '@/services/sites/attendanceGeofences';
import {
  derivePontajMapModel,
  isMapSourceTrusted,
  nativeGeometryToMapSite,
  resolveMapNativeCandidateName,
} from '@/services/sites/mapModel';
import { resolveNearestProjectByDistance, resolveScopedProjectZone } from '@/services/sites/projectPlace';
import type { AttendanceDisplayTruth } from '@/services/timeTracking/attendanceDisplayTruth';
import { type AttendanceOwner, resolvePontajPrivacyPause } from '@/services/timeTracking/manualRescue';
import { type AutomaticFacts, isBackedUp, resolveAutomaticState } from './automaticState';

/**
 * The whole object is also handed on to the automatic state and to cardOf, so a fact added here is
 * within their reach without a change to the calls.
 */
export interface ViewFacts extends AutomaticFacts {
  owner: AttendanceOwner;
  /**
   * May be empty: while the config is being read, and also after that when no policy is published.
   * configState tells the two apart.
   */
  config: Partial<Pick<PontajConfig, 'privacyPolicy'>>;
  configState: ReadState;
  /** Nobody knows yet whether he may begin by hand. */
  isStartUnread: boolean;
  isRecovering: boolean;
  isHistoryReady: boolean;
  truth: Pick<
    AttendanceDisplayTruth,
    'isCheckedIn' | 'isForgotten' | 'activeSession' | 'pendingCheckIn' | 'pendingCheckOut'
  >;
  eligibility: Pick<DisplayEligibility, 'allowed' | 'reason'>;
  /** The position that may be shown now. */
  fix: NativeDisplayFix | null;
  candidates: readonly ProjectRecord[];
}

/**
 * Taken from the return value, so a field added there reaches the readers of the view without a
 * second declaration.
 */
export type PontajView = ReturnType<typeof derivePontajView>;

/** Everything that the attendance screen shows, apart from what the clock moves. */
export function derivePontajView(facts: ViewFacts) {
  const { owner, config, configState, eligibility, health, projection, truth, fix, candidates, isRecovering } = facts;
  const { isCheckedIn, activeSession } = truth;
  const automatic = resolveAutomaticState(facts);
  const { blockingReasonCode, hasNativeReading, doesNativeDecide } = automatic;
  const isUnread = configState === 'loading';
  // While the config loads, no pause is worked out, since missing hours would look like
  // unpublished ones. The screen rests all the same, through isUnread below.
  const pause = isUnread
    ? null
    : resolvePontajPrivacyPause({ config, configState, owner, eligibility, blockingReasonCode });
  // A snapshot that stands for unknown health must not be read as facts: its values would say that
  // location is off, where undefined says that the phone is still searching.
  const known = isHealthUnknown(health) ? null : health;
  const gps = resolvePontajGpsPresentation({
    fix,
    servicesEnabled: known?.servicesEnabled,
    foregroundGranted: known?.permissions?.foreground,
    providerHealthy: known?.providerHealthy,
    providerRequired: hasNativeReading,
    blockingReasonCode,
    privacyPaused: pause !== null,
  });

  const zone = resolveScopedProjectZone(fix, candidates);
  const nativeNames = {
    nativeSiteName: projection?.siteName,
    nativeCurrentCandidateName: projection?.liveGpsCandidateSiteName,
  };
  // Compares what the core names with what the phone finds from the same candidates; a
  // disagreement is passed on in the status and not settled here.
  const isSourceTrusted = isMapSourceTrusted({
    ...nativeNames,
    nativeAvailable: hasNativeReading,
    jsZoneCandidateName: zone?.name ?? null,
    jsZoneCandidatePresent: zone !== null,
  });
  // A missing count becomes NaN, and NaN > 0 is false, so no health means not in range. A count
  // without an evaluated fix does not suffice either.
  const isInRange = doesNativeDecide && Number(health?.sitesInRangeCount) > 0 && Boolean(projection?.lastEvaluatedFix);
  // Pending arrivals and exits pass only where the core decides, and an arrival is dropped once he
  // is checked in, so a late one cannot hide the running visit.
  const status: MapStatusFacts = {
    isCheckedIn,
    isForgotten: truth.isForgotten,
    pendingCheckIn: doesNativeDecide && !isCheckedIn ? truth.pendingCheckIn : null,
    pendingCheckOut: doesNativeDecide ? truth.pendingCheckOut : null,
    projectName: activeSession?.projectName,
    isRecovering,
    gps,
    isSourceTrusted,
    startsAlone: automatic.isAutoMode && automatic.isTrackingEnabled,
    inRange: isInRange ? { name: resolveMapNativeCandidateName(nativeNames) ?? zone?.name ?? null } : null,
    zone,
    nearestName: resolveNearestProjectByDistance(fix, candidates)?.site.name ?? null,
  };

  const isAutoIdle = status.startsAlone && !isCheckedIn;
  // A running visit outweighs every pause, otherwise the button that ends it would vanish outside
  // the hours.
  const isResting = (isUnread || pause !== null) && !isCheckedIn;
  // A pause withheld because the start is unread still counts for isResting, and so for position,
  // card and height.
  return {
    automatic,
    isUnread,
    /** Told with what he can do about it. */
    pause: facts.isStartUnread ? null : pause,
    gps,
    status,
    isAutoIdle,
    /** Outside the published hours, or before they are known, and without a shift. */
    isResting,
    /** He has ended his duty before its hours are over: back at work, he has to say so. */
    hasFinished: !isCheckedIn && eligibility.reason === 'duty_stopped',
    position: isResting ? null : fix,
    map: derivePontajMapModel({
      isCheckedIn,
      activeSession,
      projects: candidates,
      workerLocation: fix,
      nativeActiveSite: nativeGeometryToMapSite(projection?.activeSession?.startedSiteGeometry),
      candidateProject: zone,
    }),
    placeholderKind: placeholderKindOf(gps.kind, facts.isConsentMissing, automatic.isAutoMode),
    isBackedUp: isBackedUp(facts),
    card: cardOf(facts, isAutoIdle || isResting),
  };
}

/**
 * The order is that of the cures: with location off or not permitted, giving consent would not yet
 * bring a position, so those two are named first.
 */
function placeholderKindOf(gpsKind: string, isConsentMissing: boolean, isAutoMode: boolean): MapHeroPlaceholderKind {
  if (gpsKind === 'disabled') return 'location_off';
  if (gpsKind === 'permission') return 'permission';
  // Without it nothing is searched for, however long the worker waits.
  if (!isConsentMissing) return 'searching';
  return isAutoMode ? 'consent' : 'consent_for_map';
}

/**
 * Unread history comes before everything, even a running visit, and a shift comes before the map's
 * wish to stand alone.
 */
function cardOf({ isHistoryReady, truth }: ViewFacts, doesMapSayAll: boolean): 'history' | 'shift' | 'ready' | null {
  if (!isHistoryReady) return 'history';
  if (truth.isCheckedIn) return 'shift';
  return doesMapSayAll ? null : 'ready';
}

/** The published hours, the running visit with the button that ends it, and the tab bar over them. */
const ROOM_FOR_SHIFT = 390;

export function resolveMapHeight(
  windowHeight: number,
  view: Pick<PontajView, 'isResting' | 'isAutoIdle' | 'card'>,
): number {
  // Windows lower than about 679 get 380, as 0.56 of them would be less: 600 gives 336, raised to
  // 380.
  const base = Math.max(380, Math.round(windowHeight * 0.56));
  // The room for the shift counts more than the usual height, and the floor counts more than that
  // room: in a very low window the page has to scroll.
  if (view.card === 'shift') return Math.max(LEAST_MAP, Math.min(base, windowHeight - ROOM_FOR_SHIFT));
  if (view.isResting) return Math.min(base, 420);
  // The window is the larger of the two except below 380, where the least height wins.
  return view.isAutoIdle ? Math.max(base, windowHeight) : base;
}

/** It still holds what is said over the map. */
const LEAST_MAP = 200;

/**
 * Modes missing here are not an error; resolveModeBadge spells them out.
 */
const MODE_BADGES: Readonly<Record<string, { label: string; id: string }>> = {
  gps_required: { label: 'cu GPS', id: 'gps' },
  supervisor_approval: { label: 'cu aprobare', id: 'apr' },
  semi_auto: { label: 'semi-automat', id: 'semi' },
  full_auto: { label: 'automat', id: 'auto' },
};

export function resolveModeBadge(mode: string): { label: string; id: string } | null {
  if (mode === 'manual') return null;
  return MODE_BADGES[mode] ?? { label: mode.replaceAll('_', ' '), id: mode.slice(0, 4).toLowerCase() };
}
