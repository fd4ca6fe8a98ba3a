/*
 * Simulates the native activity recognition module behind the interface that the application
 * expects. Observations and locations are accepted only for the running session and with tracking
 * consent. An observation that comes late enough after the last snapshot becomes a snapshot row in
 * the outbox and extends the current stretch; when the activity changes, a silence is too long or
 * the session ends, the stretch becomes a segment row. The application then lists the rows and
 * acknowledges them. Profile, session and stretch go through the keep, while the latest
 * observation, location and progress are plain variables.
 */
import { join } from 'node:path';
import type {
  ActivityLocationContext,
  ActivityRecognitionNativeModule,
  ActivityRecognitionProfile,
  LiveActivityState,
  RecognitionSession,
  ShadowActivityObservation,
} from '@/platform/activityRecognitionCore/activityRecognitionCore.types';
import { idleActivityState } from '@/platform/activityRecognitionCore/idleState';
import type { ApplicationHost } from '../applicationHost';
import type { Keep } from '../parts';
import type { SimulatedTime } from '../time';
import { openOutbox } from './outbox';
import { extend, type Progress, type Stretch, segmentRow, snapshotRow } from './rows';

interface CoreState {
  isInstalled: boolean;
  profile: ActivityRecognitionProfile | null;
  session: RecognitionSession | null;
  /**
   * The segment in the making; null before the first snapshot of a session and right after a
   * segment has ended.
   */
  stretch: Stretch | null;
}

const NO_PROGRESS: Progress = { steps: 0, distance: 0 };
/** A longer silence ends a segment: nothing says what was done meanwhile. */
const LONGEST_SILENCE_MS = 60_000;

/** The native recognition core. It recognises nothing by itself: its rows come from what the application hands it. */
export function createActivityCore(keep: Keep, folder: string, time: SimulatedTime, host: ApplicationHost) {
  const kept = keep<CoreState>('activityCore', { isInstalled: true, profile: null, session: null, stretch: null });
  const outbox = openOutbox(join(folder, 'activityCore'), () => time.now());
  let observed: ShadowActivityObservation | null = null;
  let located: ActivityLocationContext | null = null;
  // Steps and metres reported since the last snapshot. Each snapshot takes them over and starts
  // the count again.
  let progress = NO_PROGRESS;
  let isArmed = false;

  const hasConsent = () => kept.value.profile?.trackingConsentGranted === true;
  // Guards each call that names a session. A missing profile counts as no consent, and an id other
  // than the current one is refused.
  const runs = (sessionId: string) => hasConsent() && kept.value.session?.sessionId === sessionId;
  const endStretch = () => {
    const { session, stretch } = kept.value;
    if (!session || !stretch) return;
    // A stretch of a single snapshot starts and ends at the same moment, so it is dropped without
    // a segment; its snapshot row stays in the outbox.
    if (stretch.endTime > stretch.first.windowEnd) outbox.add('segment', segmentRow(session, stretch));
    kept.change({ stretch: null });
  };
  const endSession = () => {
    // Must come before the session is cleared, because the segment row takes its owner and visit
    // from the session.
    endStretch();
    kept.change({ session: null });
    [observed, located, progress] = [null, null, NO_PROGRESS];
  };
  // Call it only after runs has agreed: that guarantees the profile and the session that are used
  // below without a check.
  const observe = (observation: ShadowActivityObservation) => {
    // Set before the cadence check, so the live state follows every accepted observation, even one
    // that yields no row.
    observed = observation;
    const { session, stretch, profile } = kept.value;
    // Without a stretch this is the whole timestamp, which is far beyond the cadence, so the first
    // observation of a session is recorded at once.
    const silenceMs = observation.windowEnd - (stretch?.endTime ?? 0);
    // With a cadence of 15,000 ms and a last snapshot at 100,000, a window that ends at 110,000
    // leaves no row and one that ends at 115,000 does. The progress is not reset here, so the
    // steps of skipped observations count towards the next snapshot.
    if (silenceMs < profile!.durableSnapshotCadenceMs) return;
    outbox.add('snapshot', snapshotRow(session!, observation, located, progress));
    // The segment ends at its last snapshot, not at the observation that closes it: walking at 0
    // and 20 seconds and standing at 40 gives a walking segment from 0 to 20 and a new stretch
    // from 40.
    if (silenceMs > LONGEST_SILENCE_MS || stretch?.first.fineActivity !== observation.fineActivity) endStretch();
    // Reads the stretch anew, since endStretch may just have cleared it; the local one would carry
    // the old activity on. The progress since the last snapshot goes to whichever stretch is now
    // current.
    kept.change({ stretch: extend(kept.value.stretch, observation, located, progress) });
    progress = NO_PROGRESS;
  };
  const liveState = (): LiveActivityState => {
    const { sessionId = null, projectId = null, timeEntryId = null } = kept.value.session ?? {};
    // Null without an observation. One dated ahead of the phone's clock counts as 0 ms old.
    const freshnessMs = observed && Math.max(0, time.now() - observed.generatedAt);
    // The order matters: the observation overrides the idle defaults, and the ids of the session
    // override those of the observation.
    return { ...idleActivityState(), ...observed, sessionId, projectId, timeEntryId, freshnessMs };
  };

  const service: Required<ActivityRecognitionNativeModule> = {
    async configureRecognitionProfile(profile) {
      kept.change({ profile });
      // Withdrawn consent ends a running session at once, but what was recorded so far still
      // becomes a segment.
      if (!hasConsent()) endSession();
      return { configured: true };
    },
    async startRecognitionSession(session) {
      if (!hasConsent()) return { started: false };
      // Starting the same session again keeps its stretch and only replaces the session's data;
      // another id closes the old session first.
      if (!runs(session.sessionId)) endSession();
      kept.change({ session });
      return { started: true };
    },
    async stopRecognitionSession(sessionId) {
      const stopped = runs(sessionId);
      if (stopped) endSession();
      return { stopped };
    },
    async setBackgroundClassifier(armed) {
      // Arming without consent is refused, and the answer tells the state that really holds.
      isArmed = armed && hasConsent();
      return { armed: isArmed };
    },
    getLiveActivityState: async () => liveState(),
    listPendingActivitySnapshots: async (limit) => outbox.due('snapshot', limit),
    listPendingActivitySegments: async (limit) => outbox.due('segment', limit),
    listPendingActivitySnapshotsPage: async (limit, page) => outbox.page('snapshot', limit, page),
    listPendingActivitySegmentsPage: async (limit, page) => outbox.page('segment', limit, page),
    ackActivitySync: async (ack) => ({ acked: outbox.acknowledge(ack) }),
    // It has no readings of its own that a label could be put on.
    captureCalibrationLabel: async () => ({ accepted: false }),
    exportActivityDiagnostics: async () => ({
      configSnapshot: kept.value.profile ?? {},
      sessionSnapshot: kept.value.session,
      liveState: liveState(),
      providerState: {},
      pendingSnapshots: outbox.waiting('snapshot'),
      pendingSegments: outbox.waiting('segment'),
      reviewRequiredOutbox: outbox.failed(),
      recentDiagnostics: [],
    }),
    async ingestShadowObservation(observation) {
      const accepted = runs(observation.sessionId);
      if (accepted) observe(observation);
      return { accepted };
    },
    async ingestLocationContext(context) {
      if (!runs(context.sessionId)) return { accepted: false };
      const { stepsSinceLast, distanceMeters } = context.evidenceSummary;
      located = context;
      // Adds up because several locations may arrive between two snapshots: 12 steps and then 8
      // give the next snapshot 20. The location itself is not added up; the latest one replaces
      // the one before.
      progress = { steps: progress.steps + stepsSinceLast, distance: progress.distance + distanceMeters };
      return { accepted: true };
    },
  };

  return {
    service,
    isInstalled: () => kept.value.isInstalled,
    control: {
      state: () => ({
        isInstalled: kept.value.isInstalled,
        isArmed,
        live: liveState(),
        waitingSnapshots: outbox.waiting('snapshot').length,
        waitingSegments: outbox.waiting('segment').length,
      }),
      /** An application that has found the core keeps it until its process ends. */
      setInstalled(isInstalled: boolean) {
        kept.change({ isInstalled });
        host.push({ hasActivityRecognitionCore: isInstalled });
      },
    },
  };
}
