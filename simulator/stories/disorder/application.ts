/*
 * Starts the application's services without any screen and hands back the actions by which a story
 * plays the worker, the phone and the office. Starting connects the services, waits for the stored
 * session and, where somebody is signed in, prepares his settings, synchronisation and time
 * tracking. The actions share the session in the auth store and read it afresh on each call, so
 * they follow a sign-in or sign-out at once. The kind of phone decides whether the attendance core
 * and the ledger take part; the actions on forms need a paper to have been given. Many failures
 * are swallowed, so that a story goes on and judges by the state that results.
 */
import type { AttendancePrivacyPolicy, NativeRuntimeConfig } from '#platform/attendanceCore';
import { clock } from '#platform/clock';
import { offlineDb } from '@/database/asyncStorageDb';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { addEmptiedPoints } from '@/database/offlineV2/testing/emptiedPoints';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { runAttendanceCoreSyncHeadlessTask } from '@/services/attendanceCore/backgroundSyncTask';
import { buildWorkSitesFromProjects, type ProjectWithLocation } from '@/services/attendanceCore/projectWorkSites';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { scheduleTimerService } from '@/services/autoTracking/scheduleTimerService';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { restartApplication } from '@/services/foundation/restartApplication';
import { registerAttendanceWakeTask } from '@/services/notifications/attendanceWakeHandler';
import { loadSyncQueueDeadLetterItems, readExpiredTokenQueue } from '@/services/offlineSync/legacyQueue/storedLists';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { outboxRows } from '@/services/offlineSync/testing/visits';
import { copyEverything } from '@/services/recovery/testing/onPhone';
import { findRefusedPacks } from '@/services/recovery/testing/refusedPacks';
import { sessionAuthorityResolver } from '@/services/sessionAuthority/sessionAuthorityResolver';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import type { ServerOpenEntry } from '@/services/timeTracking/timeTrackingService/types';
import { pressAttendance } from '@/services/timeTracking/timeTrackingView/testing';
import { connectServices } from '@/startup/connectServices';
import { runMobileAgent } from '@/startup/effects/mobileAgentCycle';
import { StartupEffects } from '@/startup/effects/runner';
import { runSafetyIncidents } from '@/startup/effects/safetyEffects';
import { createSubmissionSync } from '@/startup/effects/submissionsEffects';
import {
  type AuthState,
  type CompleteSessionOwner,
  consentOwner,
  readWorkerOfEndedSession,
  useAuthStore,
} from '@/store/authStore';
import { hasUsableSession, readSignedInWorker } from '@/store/signedIn';
import { DEMONSTRATION } from '../../backend';
import { phone } from '../../testing/phone';
import { FORMS } from './papers';
import { splitShifts } from './splitShifts';
import { hasCore, isAutomatic, LONGEST_SHIFT, type Occasion, type Paper, type PhoneKind } from './story';

export type Application = Awaited<ReturnType<typeof startApplication>>;

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** What the screens and the phone ask of the application's services. */
export async function startApplication(kind: PhoneKind, paper?: Paper) {
  // Kept as the function, not its result: each call of session() sees the present state, where a
  // stored copy would still show the one before a sign-in.
  const session = useAuthStore.getState;
  connectServices();
  // setImmediate lets pending reads finish between two looks; a loop without it would block them
  // and never end. There is no time limit.
  while (session().isLoading) await new Promise((resolve) => setImmediate(resolve));
  // The worker's own settings come before all that he does, as the automatic tracking sees to it.
  const readSettings = () => pontajModeService.initialize(session().workerId!).catch(() => undefined);
  // Covers a session that was already stored. For a worker who signs in later, signIn reads the
  // settings itself.
  if (session().isAuthenticated) {
    await readSettings();
    await offlineSyncService.initialize();
    await timeTrackingService.initialize();
  }

  if (paper) startSendingPapers();
  // The type promises a complete owner, which the cast does not check. Call the form actions only
  // while a worker is signed in.
  const owner = () => consentOwner(session()) as CompleteSessionOwner;

  return {
    workerId: () => (session().isAuthenticated && !session().needsReLogin ? session().workerId : null),
    // A session counts as lost when it asks for a new login, or when the phone still remembers the
    // worker of one that has ended. A phone that nobody has signed in to has lost none.
    hasLostSession: async () => session().needsReLogin || (await readWorkerOfEndedSession()) !== null,
    async signIn(link: string): Promise<void> {
      const { success } = await session().loginWithToken(link, { takesOver: true });
      // A refused link does not throw; the caller learns of it from workerId(). The settings can
      // be read only after a success, since they are looked up by the worker's id.
      if (!success) return;
      await readSettings();
      await offlineSyncService.initialize();
    },
    signOut: () => session().logout(),

    /** In the published hours, at these sites. Without a session the core goes on with what it knows. */
    async watchSites(projects: ProjectWithLocation[], privacyPolicy: AttendancePrivacyPolicy): Promise<void> {
      // This check also protects configurationFor, which takes a signed-in worker for granted.
      if (!hasCore(kind) || !hasUsableSession()) return;
      await pontajModeService.setConfig({ privacyPolicy }).catch(() => undefined);
      const config = configurationFor(privacyPolicy);
      await attendanceCoreModule.configure(
        { ...config, autoEnabled: isAutomatic(kind) },
        buildWorkSitesFromProjects(projects),
      );
      // Comes after configure, so that the core has its sites and hours before it is switched on.
      // Phones that are not automatic get the same configuration but stay off.
      if (isAutomatic(kind)) await attendanceCoreModule.enableAuto();
    },

    async isCheckedIn(): Promise<boolean> {
      // What the core has recorded by itself is first copied into the local records, and the
      // active session is then read from those. In the other order the answer could miss an
      // arrival that only the core knows. If the copying fails, the answer rests on the local
      // records alone.
      if (hasCore(kind)) await offlineSyncService.materializeAttendanceCoreOutboxToLocal().catch(() => undefined);
      await timeTrackingService.refreshActiveSessionFromStorage();
      return timeTrackingService.isCheckedIn();
    },
    async resolveSession(): Promise<void> {
      const options = { workerId: session().workerId, materializeNativeOutbox: false };
      await sessionAuthorityResolver.resolve(options).catch(() => undefined);
    },
    takeOver: (entry: ServerOpenEntry) => timeTrackingService.reconcileWithServer(entry),

    /** Answers what opens the application on that schedule. */
    publishShifts(projectId: string, firstEndsAt: number): () => Promise<void> {
      // The schedule is worked out once, when it is published. The function that is returned
      // applies the same one each time the application opens, and nothing is set up until it is
      // called.
      const schedule = splitShifts(projectId, firstEndsAt);
      return () => scheduleTimerService.configure(schedule, seamlessTracking).catch(() => undefined);
    },
    leaveSchedule: () => scheduleTimerService.stop(),

    checkIn: (id: string, name: string) => pressAttendance({ id, name }),
    checkOut: () => pressAttendance(null),

    /** Whatever fails in it is tried again by a later one. */
    async synchronise(on: Occasion): Promise<void> {
      // Apart from "background", an occasion is itself the name of a method of the synchronisation
      // service, so a new one needs a method of that name there.
      const run = on === 'background' ? runAttendanceCoreSyncHeadlessTask() : offlineSyncService[on]();
      await run.catch(() => undefined);
    },
    restart: restartApplication,
    /** Answers when its task has ended; Android ends the JavaScript soon after. */
    async receivePush(): Promise<void> {
      // The task has to be registered before the push arrives, or nothing would be there to
      // receive it.
      await registerAttendanceWakeTask();
      await phone.notifications.push({ data: { type: 'attendance_wake' }, priority: 'high' });
    },
    async restartEngine(): Promise<void> {
      // Begins the synchronisation anew within the same JavaScript, unlike restart, which concerns
      // the whole application.
      offlineSyncService.destroy();
      await offlineSyncService.initialize();
    },

    /** What a worker does until the phone shows what he has handed in, or the office has it. */
    async handIn(number: number, isAtOffice: () => boolean): Promise<boolean> {
      const isKnown = async () =>
        isAtOffice() || (await FORMS[paper!].list(owner())).some((one) => one.number === number);
      // The form is first opened with no number, and the paper is looked for only then. If it
      // turns up on the phone or at the office, it is not filled in again, so repeating this for
      // the same number hands in no second one.
      await FORMS[paper!].fillIn(owner(), null);
      if (!(await isKnown())) await FORMS[paper!].fillIn(owner(), number);
      // Asked once more instead of assumed: false means that the attempt left no trace on the
      // phone or at the office.
      return isKnown();
    },
    openForm: () => FORMS[paper!].fillIn(owner(), null),
    async papers() {
      await FORMS[paper!].fillIn(owner(), null);
      return FORMS[paper!].list(owner());
    },

    /** Retention has emptied them, and removes them while the story goes on. */
    async keepOldPositions(workerId: string, projectId: string): Promise<void> {
      if (kind === 'withoutLedger') return;
      // 2500 points a minute apart span about 41 hours and 40 minutes. Beginning 100 days ago,
      // even the newest is more than 98 days old.
      const old = { count: 2500, firstAt: clock.now() - 100 * DAY, everyMs: MINUTE };
      const ledger = await offlineV2SqliteClient.getDb();
      await addEmptiedPoints(ledger, { companyId: DEMONSTRATION.company, workerId, projectId, ...old });
    },

    refusedPacks: findRefusedPacks,
    copyEverything,

    /** What has not reached the server, or not for good. */
    async unsent(): Promise<object[]> {
      // These three lists are read on every kind of phone: what waits, what was held back by an
      // expired token, and what was given up. An item in any of them is still unsent.
      const queued = [
        ...(await offlineDb.getSyncQueueDebug()),
        ...(await readExpiredTokenQueue()),
        ...(await loadSyncQueueDeadLetterItems()),
      ];
      // Without a ledger the time entries themselves tell what is missing, and neither the core
      // nor the outbox is asked.
      if (kind === 'withoutLedger') return [...queued, ...(await offlineDb.getUnsyncedTimeEntries())];
      const native = await attendanceCoreModule.listUnresolvedAttendanceOutbox(100, null);
      // Only rows that are done are left out. One that was refused or is still waiting stays in
      // the list, so an empty answer means that nothing is left.
      return [...queued, ...native, ...(await outboxRows()).filter(({ state }) => state !== 'done')];
    },
  };
}

/** As long as the application is open. */
function startSendingPapers(): void {
  const effects = new StartupEffects([runMobileAgent, runSafetyIncidents, createSubmissionSync()]);
  const show = (session: AuthState) =>
    effects.show({ session, hasScreens: false, pathname: null, navigation: null, handoff: null });
  // Subscribing reports later changes only, so the session that already exists has to be shown
  // once by hand. Without this line nothing would be sent until the session next changed.
  show(useAuthStore.getState());
  useAuthStore.subscribe(show);
}

function configurationFor(privacyPolicy: AttendancePrivacyPolicy): NativeRuntimeConfig {
  const { sessionGeneration } = useAuthStore.getState();
  // The worker's fields come first, so the ones written below win over any of the same name.
  // Spreading null would raise no error and give a configuration without a worker, which is why
  // the caller checks the session beforehand.
  return {
    ...readSignedInWorker()!,
    sessionGeneration,
    mode: 'full_auto',
    consentEnabled: true,
    trackingConsent: true,
    maxShiftDurationMs: LONGEST_SHIFT,
    privacyPolicy,
  };
}
