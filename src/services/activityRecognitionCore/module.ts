/*
 * Puts the native recognition core behind one object whose calls can be made in any build. Each
 * call goes through ask, which looks the core up, hands it the arguments and passes on its
 * promise, or gives a fixed answer when there is no core or an optional method is missing. The two
 * listing calls come from listPending, which adds paging on top. The core once found is the only
 * state, shared by all calls through a module variable.
 */
import {
  type ActivityDiagnosticsExport,
  type ActivityLocationContext,
  type ActivityPendingPage,
  type ActivityRecognitionNativeModule,
  type ActivityRecognitionProfile,
  type ActivitySyncAck,
  activityRecognitionCore,
  type NativeActivityPageEntry,
  type RecognitionSession,
  type RecognitionZone,
  type ShadowActivityObservation,
} from '#platform/activityRecognitionCore';
import { idleActivityState } from '@/platform/activityRecognitionCore/idleState';
import { answeringModule } from '@/utils/answeringModule';
import { attempt } from '@/utils/attempt';

const reason = 'activity_recognition_core_unavailable';

let resolved: ActivityRecognitionNativeModule | null = null;

/** Held for the rest of the process once found; a look-up that finds nothing is tried again by the next call. */
function resolveNativeModule(): ActivityRecognitionNativeModule | null {
  if (resolved) return resolved;
  const core = attempt(() => activityRecognitionCore.module());
  resolved = core ? answeringModule(core, ['exportActivityDiagnostics']) : null;
  return resolved;
}

export const isActivityRecognitionCoreNativeAvailable = (): boolean => resolveNativeModule() !== null;

/**
 * The fallback serves two cases: no core was found, or the call gave undefined because the method
 * is optional and missing. The ?? looks at the promise, not at what it resolves to, so a null
 * answer is passed on and a rejection reaches the caller.
 */
async function ask<T>(call: (core: ActivityRecognitionNativeModule) => Promise<T> | undefined, absent: T): Promise<T> {
  const core = resolveNativeModule();
  return (core && call(core)) ?? absent;
}

/**
 * One name picks both methods: listPendingActivitySnapshots also looks for
 * listPendingActivitySnapshotsPage.
 */
function listPending(name: 'listPendingActivitySnapshots' | 'listPendingActivitySegments') {
  return (limit: number, page?: ActivityPendingPage) =>
    ask<NativeActivityPageEntry[]>((core) => {
      const paged = page && core[`${name}Page`]?.(limit, page);
      if (paged) return paged;
      // The plain listing takes only a limit, so it can stand in for a first page, whose after is
      // null, but cannot continue behind a cursor. Falling back there would hand out the first
      // rows again.
      if (page?.after) throw new Error('activity_pending_page_native_unavailable');
      return core[name](limit);
    }, []);
}

/**
 * A function rather than a constant, so that callers do not share the arrays.
 */
const absentDiagnostics = (): ActivityDiagnosticsExport => ({
  configSnapshot: {},
  sessionSnapshot: null,
  liveState: idleActivityState(),
  providerState: {},
  pendingSnapshots: [],
  pendingSegments: [],
  reviewRequiredOutbox: [],
  recentDiagnostics: [],
});

/** The native recognition core's answers and failures, untouched; a plain "unavailable" in a build without it. */
export const activityRecognitionCoreModule = {
  configureRecognitionProfile: (
    profile: ActivityRecognitionProfile,
    zones: RecognitionZone[] = [],
    extras: object[] = [],
  ) => ask((core) => core.configureRecognitionProfile(profile, zones, extras), { configured: false, reason }),
  startRecognitionSession: (session: RecognitionSession) =>
    ask((core) => core.startRecognitionSession(session), { started: false, reason }),
  stopRecognitionSession: (sessionId: string) =>
    ask((core) => core.stopRecognitionSession(sessionId), { stopped: false, reason }),
  // Called with ?. because a core may lack it; the answer is then armed: false instead of a
  // TypeError.
  setBackgroundClassifier: (isArmed: boolean) =>
    ask((core) => core.setBackgroundClassifier?.(isArmed), { armed: false, reason }),
  getLiveActivityState: () => ask((core) => core.getLiveActivityState(), idleActivityState()),
  listPendingActivitySnapshots: listPending('listPendingActivitySnapshots'),
  listPendingActivitySegments: listPending('listPendingActivitySegments'),
  ackActivitySync: (ack: ActivitySyncAck) => ask((core) => core.ackActivitySync(ack), { acked: false, reason }),
  captureCalibrationLabel: (label: object) =>
    ask((core) => core.captureCalibrationLabel(label), { accepted: false, reason }),
  exportActivityDiagnostics: () => ask((core) => core.exportActivityDiagnostics(), absentDiagnostics()),
  ingestShadowObservation: (observation: ShadowActivityObservation) =>
    ask((core) => core.ingestShadowObservation(observation), { accepted: false, reason }),
  ingestLocationContext: (context: ActivityLocationContext & { sessionId: string }) =>
    ask((core) => core.ingestLocationContext(context), { accepted: false, reason }),
};
