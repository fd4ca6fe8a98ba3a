/*
 * Builds the members through which the application reads the core's inner state, as an answer or
 * as files, and names the run it belongs to. Exports are gathered at the moment of the call from
 * health, projection, configuration, outbox and evidence. The run context sits in a journal cell
 * and so outlasts a restart.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { AttendanceCoreNativeModule } from '@/platform/attendanceCore/attendanceCore.types';
import { writeFileAtomically } from '@/platform/node/atomicWrite';
import { buildHealth, captureScope } from '../health';
import type { CoreParts } from '../parts';
import { buildProjection, siteCacheGeometries } from '../projection';
import { answer } from './answer';

/** With either of them the core's storage is not moved: attendance could get lost on the way. */
const MIGRATION_OBSTACLES = ['active_projection', 'pending_outbox'];

/** What the core says about itself, and the run that the application names it for. */
export function diagnosticMembers(core: CoreParts) {
  const { configuration, evidence, outbox, surroundings } = core;
  const runContext = core.journal.cell<Record<string, unknown>>('diagnosticsRunContext', {});

  // A function and not a value, so that each export sees the state of its own moment.
  const exported = () => ({
    health: buildHealth(core),
    projection: buildProjection(core),
    configSnapshot: configuration.value.config as Record<string, unknown>,
    siteCount: configuration.sites.length,
    siteCache: siteCacheGeometries(configuration.sites),
    sites: configuration.value.workSites,
    pendingAttendanceOutbox: outbox.unresolved().map(outbox.publish),
    recentDiagnostics: evidence.recentDiagnostics(),
    diagnosticsContext: runContext.get(),
    appIntentDiagnostics: [],
    captureScope: captureScope(core),
  });

  return {
    exportDiagnostics: () => answer(exported),
    exportForensicSnapshotToExternalFiles: ({ sinceMs, limit }) =>
      answer(() => {
        // A createdAt that is not numeric fails the comparison, and its row is left out.
        const rows = evidence.recentDiagnostics().filter(({ createdAt }) => Number(createdAt) >= (sinceMs ?? 0));
        const externalDir = join(surroundings.folder, 'exports');
        // Named by the moment, so a later export does not replace it, whereas diagnostics.json is
        // overwritten each time.
        const snapshotPath = join(externalDir, `forensic-${core.time.moment().at}.json`);
        const rawDir = join(externalDir, 'raw');
        const rawFiles = [join(rawDir, 'diagnostics.json')];
        // The limit applies after the time filter: of 250 remaining rows and no limit given, the
        // last 100 are kept.
        const recentDiagnostics = rows.slice(-(limit ?? 100));
        // Creates the exports folder above it as well, so both writes find their place.
        mkdirSync(rawDir, { recursive: true });
        writeFileAtomically(rawFiles[0]!, JSON.stringify(recentDiagnostics));
        // The filtered rows come last in the object and so replace the complete list from
        // exported.
        writeFileAtomically(snapshotPath, JSON.stringify({ ...exported(), recentDiagnostics }));
        return { exported: true, reason: null, snapshotPath, externalDir, rawDir, rawFiles };
      }),
    getRecentDiagnostics: (limit) =>
      answer(() => evidence.recentDiagnostics().slice(-(typeof limit === 'number' ? limit : 100))),
    getAppIntentDiagnostics: () => answer(() => []),
    flushAppIntentDiagnostics: () => answer(() => ({ flushed: true })),
    setDiagnosticsRunContext: (context) =>
      answer(() => {
        runContext.set(context);
        return { stored: true };
      }),
    getDiagnosticsRunContext: () => answer(() => runContext.get()),
    clearDiagnosticsRunContext: () =>
      answer(() => {
        runContext.set({});
        return { cleared: true };
      }),
    // Nothing is examined or moved: the answer depends on the probe's name alone, so
    // pending_outbox is reported as blocked even when the outbox is empty.
    debugProbeMigrationGuard: (probe) =>
      answer(() => {
        const isKnown = MIGRATION_OBSTACLES.includes(probe);
        return { supported: isKnown, blocked: isKnown, reason: isKnown ? probe : 'probe_unknown', probe };
      }),
  } satisfies Partial<AttendanceCoreNativeModule>;
}
