/*
 * Builds the module members that configure the core, show its state and move sessions and outbox
 * rows. Each runs its work inside answer, so callers receive a copy, and an exception reaches them
 * as a rejected promise. Several members that change configuration or sessions look at clock and
 * position right afterwards and build the returned state only then, so that it already shows what
 * the look brought about.
 */
import type {
  AttendanceCoreNativeModule,
  NativeActiveSession,
  NativeAttendanceOutboxRow,
  NativeRuntimeConfig,
  WorkSite,
} from '@/platform/attendanceCore/attendanceCore.types';
import { recordArming } from '../arming';
import { buildHealth } from '../health';
import type { CoreParts } from '../parts';
import { buildProjection, siteCacheGeometries } from '../projection';
import { answer } from './answer';

/** Configuration, display, sessions and the outbox. */
export function attendanceMembers(core: CoreParts) {
  const { configuration, lookout, outbox, attendance, reconciliation, backgroundSync } = core;

  // The look follows the new configuration, so that rules and timer are already taken from it.
  // Revision and site count are read back from what is held, not from the arguments.
  const configure = (config: NativeRuntimeConfig, sites: WorkSite[]) => {
    configuration.configure(config, sites);
    lookout.look();
    recordArming(core);
    return { configured: true, configRevision: configuration.value.revision, siteCount: configuration.sites.length };
  };
  const setAutomatic = (enabled: boolean) => {
    configuration.setAutomaticEnabled(enabled);
    lookout.look();
    return buildProjection(core);
  };
  // Built from a complete health snapshot at each call, so it belongs after the look whose effect
  // it is to show.
  const providerState = () => {
    const { providerRuntime, effectiveState } = buildHealth(core);
    return { providerRuntime, effectiveState };
  };

  return {
    configure: (config, sites) => answer(() => configure(config, sites)),
    // Both texts are parsed before anything is configured; malformed JSON rejects the promise and
    // leaves the old configuration in force.
    configureJson: (config, sites) => answer(() => configure(JSON.parse(config), JSON.parse(sites))),
    enableAuto: () => answer(() => setAutomatic(true)),
    disableAuto: () => answer(() => setAutomatic(false)),
    refreshProviderRuntime: () =>
      answer(() => {
        lookout.look();
        return { refreshed: true, ...providerState() };
      }),

    getHealthSnapshot: () => answer(() => buildHealth(core)),
    getUiProjection: () => answer(() => buildProjection(core)),
    getSiteCacheGeometries: () => answer(() => siteCacheGeometries(configuration.sites)),
    forceRecoveryScan: () =>
      answer(() => {
        // Comes first, so that the count is that of the unresolved rows before the retry.
        core.evidence.diagnose(configuration.owner, 'force_recovery_scan', { rowCount: outbox.unresolved().length });
        outbox.retryNow();
        lookout.look();
        return buildHealth(core);
      }),
    resolveCloseGuard: (decision) => answer(() => reconciliation.resolveCloseGuard(decision)),

    adoptLocalSession: (adoption) =>
      answer(() => {
        // A reason means that the session was refused, none that it was adopted. The look follows
        // in both cases.
        const reason = reconciliation.adoptLocal(adoption);
        lookout.look();
        return reason ? { adopted: false, reason } : { adopted: true };
      }),
    reconcileCanonicalSession: (command) =>
      answer(() => {
        const result = reconciliation.reconcile(command);
        lookout.look();
        return { ...result, providerState: providerState() };
      }),
    clearStaleProjection: (request) =>
      answer(() => {
        const result = reconciliation.clearStaleProjection(request);
        lookout.look();
        return { ...result, providerState: providerState() };
      }),
    submitManualFallback: (command) =>
      answer(() => {
        const result = core.commands.submit(command);
        lookout.look();
        // A refused command asks for no sync. An accepted one does, for example as manual_checkin,
        // and so does a repeat that merely gets its earlier answer.
        if (result.accepted) backgroundSync.request(`manual_${command.action}`);
        return { ...result, projection: buildProjection(core) };
      }),

    // Here publish is handed over without its object, so it must not rely on being called as a
    // method of the outbox.
    listPendingAttendanceOutbox: (limit) => answer(() => outbox.pending().slice(0, limit).map(outbox.publish)),
    listUnresolvedAttendanceOutbox: (limit, workerId) =>
      answer(() => outbox.unresolved(workerId).slice(0, limit).map(outbox.publish)),
    claimPendingAttendanceOutbox: (request) => answer(() => outbox.claim(request)),
    ackAttendanceOutboxResult: (ack) =>
      answer(() =>
        core.journal.atomically(() => {
          // The row and its session change in one journal step, so that no crash leaves the row
          // done and the session unsettled. Only an acknowledged 'done' settles; other results
          // stay with the row.
          const result = outbox.acknowledge(ack);
          const row = result.acked && ack.status === 'done' ? outbox.get(ack.outboxId) : undefined;
          if (row) attendance.settle(row, ack);
          return result;
        }),
      ),
    restoreNativeAttendanceSnapshot: (snapshot) =>
      answer(() => {
        // The snapshot's parts are cast, not checked: anything but an array counts as no rows, and
        // a missing projection as no session.
        const rows = Array.isArray(snapshot.outbox) ? (snapshot.outbox as NativeAttendanceOutboxRow[]) : [];
        const session = (snapshot.projection as { activeSession?: NativeActiveSession } | null)?.activeSession;
        const restored = outbox.restore(rows);
        // A session already open takes precedence over the one in the snapshot, which is then
        // ignored.
        if (session && !attendance.openSession(configuration.owner)) reconciliation.restore(session);
        lookout.look();
        return { ...restored, reason: null };
      }),

    registerBackgroundSync: () => answer(() => ({ registered: true })),
    // Changes nothing: the answer remains registered, with the reason why.
    unregisterBackgroundSync: () => answer(() => ({ registered: true, reason: 'background_sync_always_registered' })),
    isBackgroundSyncRegistered: () => answer(() => ({ registered: true })),
    requestImmediateBackgroundSync: (reason) =>
      answer(() => {
        backgroundSync.request(reason ?? 'requested');
        return { enqueued: true };
      }),
    completeBackgroundSyncRun: (report) =>
      answer(() => {
        // The end of a sync run is also the occasion for tidying: old outbox rows and old evidence
        // go before the report is completed.
        outbox.dropOldRows();
        core.evidence.dropOldRows();
        return backgroundSync.complete(report);
      }),
  } satisfies Partial<AttendanceCoreNativeModule>;
}
