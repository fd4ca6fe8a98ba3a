/*
 * Passes three evidence queues and the duty continuations to the application, with every call
 * wrapped in answer. A queue is read in pages with a limit and a cursor and then acknowledged by
 * ids and cursor. The queues and the continuations keep that state themselves; the members here
 * hold none.
 */
import type { AttendanceCoreNativeModule } from '@/platform/attendanceCore/attendanceCore.types';
import type { CoreParts } from '../parts';
import { answer } from './answer';

/** The three evidence queues, and duty continuations. */
export function evidenceMembers({ evidence, continuations, configuration, backgroundSync }: CoreParts) {
  // Read at each listing, not once at construction, so that a page is asked for under the epoch in
  // force at that moment.
  const epoch = () => configuration.value.workerContextEpoch;
  return {
    decisionEvidenceQueueCursorVersion: 1,
    diagnosticQueueCursorVersion: 1,
    locationProofCursorVersion: 2,
    // Asks with a fixed limit of 200 and passes neither cursor nor epoch, unlike the paged listing
    // below.
    getDecisionEvidence: () => answer(() => evidence.decisions.list(200) as Record<string, unknown>[]),
    listPendingDecisionEvidence: (limit, cursor) => answer(() => evidence.decisions.list(limit, cursor, epoch())),
    ackDecisionEvidenceSync: (ids, cursor) => answer(() => evidence.decisions.acknowledge(ids, cursor)),
    listPendingLocationProofSamples: (limit, cursor) => answer(() => evidence.proofs.list(limit, cursor, epoch())),
    ackLocationProofSamples: (ids, cursor) => answer(() => evidence.proofs.acknowledge(ids, cursor)),
    listPendingAttendanceDiagnostics: (limit, cursor) =>
      answer(() => evidence.diagnostics.list(limit, cursor, epoch())),
    ackAttendanceDiagnosticsSync: (ids, cursor) => answer(() => evidence.diagnostics.acknowledge(ids, cursor)),

    getAttendanceContinuationState: () => answer(() => continuations.state()),
    confirmAttendanceContinuation: (request) =>
      answer(() => {
        const result = continuations.confirm(request);
        // Only an accepted confirmation requests a sync; a refused one just returns its result.
        if (result.accepted) backgroundSync.request('duty_continuation');
        return result;
      }),
    listPendingAttendanceContinuations: (limit) => answer(() => continuations.pending(limit)),
    ackAttendanceContinuation: (ack) => answer(() => continuations.acknowledge(ack)),
  } satisfies Partial<AttendanceCoreNativeModule>;
}
