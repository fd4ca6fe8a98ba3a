import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { AttendanceCoreNativeModule } from '@/platform/attendanceCore/attendanceCore.types';
import { writeFileAtomically } from '@/platform/node/atomicWrite';
import { buildHealth, captureScope } from '../health';
import type { CoreParts } from '../parts';
import { buildProjection, siteCacheGeometries } from '../projection';
import { answer } from './answer';

/** What the core says about itself, and the run that the application names it for. */
export function diagnosticMembers(core: CoreParts) {
  const { configuration, evidence, outbox, attendance, surroundings } = core;
  const runContext = core.journal.cell<Record<string, unknown>>('diagnosticsRunContext', {});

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
        const rows = evidence.recentDiagnostics().filter(({ createdAt }) => Number(createdAt) >= (sinceMs ?? 0));
        const folder = join(surroundings.folder, 'exports');
        const path = join(folder, `forensic-${core.time.moment().at}.json`);
        mkdirSync(folder, { recursive: true });
        writeFileAtomically(path, JSON.stringify({ ...exported(), recentDiagnostics: rows.slice(-(limit ?? 100)) }));
        return { exported: true, path };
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
    debugProbeMigrationGuard: (probe) =>
      answer(() => {
        const isActive = attendance.openSession(configuration.owner) !== null;
        const blocked = probe === 'active_projection' ? isActive : outbox.unresolved().length > 0;
        return { supported: true, blocked, reason: blocked ? probe : null, probe };
      }),
  } satisfies Partial<AttendanceCoreNativeModule>;
}
