/*
 * Collects the truth snapshot, two forms derived from it and the latest breadcrumbs of the phone's
 * holder. A lookup or build that rejects counts as absent, and without an id no snapshot is built.
 * A flush or a read of the events that rejects fails the whole collection.
 */
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { LOG_BOUNDS } from '../files';
import { runContextService } from '../runContext/runContextService';
import { runtimeDiagnosticsService } from '../runtimeDiagnosticsService';
import { captureIncidentsOf } from '../truth/incidentRules';
import { type PhoneHolder, recordsOfHolder } from '../truth/phoneHolder';
import { truthSnapshotBuilder } from '../truth/truthSnapshotBuilder';

const BREADCRUMB_LIMIT = 80;

export async function flushJournals(reason: string): Promise<void> {
  await runtimeDiagnosticsService.flush(reason);
  await releaseRuntimeEvidenceService.flush(reason);
}

/** The phone at this moment, under the id of the QA run, else of the diagnostics session. */
export async function collectTruth(holder: PhoneHolder) {
  const run = await runContextService.getActiveContext().catch(() => null);
  const session = await runContextService.getActiveSession().catch(() => null);
  const id = run?.runId ?? session?.sessionId ?? null;
  // Flushed before the snapshot and the events are read, so that entries still waiting can be
  // among them.
  await flushJournals('collect_bundle');

  const truth = id ? await truthSnapshotBuilder.build(id).catch(() => null) : null;
  const events = await runtimeDiagnosticsService.getRecent({
    limit: LOG_BOUNDS.maxLines,
    sessionId: session?.sessionId ?? id,
  });
  // The cut comes after the filter, so records of others do not use up the 80 places.
  const runtimeBreadcrumbs = recordsOfHolder(events, holder, ({ ts }) => ts).slice(-BREADCRUMB_LIMIT);
  // Incidents are a by-product: failing to capture them must not cost the bundle its snapshot.
  if (id && truth) await captureIncidentsOf(id, truth).catch(() => undefined);
  return {
    qaTruthSnapshot: truth,
    diagnosticsSnapshot: truth && truthSnapshotBuilder.toGeneralSnapshot(truth),
    diagnosticsSnapshotDigest: truth && truthSnapshotBuilder.toSnapshotDigest(truth),
    runtimeBreadcrumbs,
  };
}
