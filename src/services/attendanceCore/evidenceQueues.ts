/*
 * Passes the core's queues of decision evidence, location proof and diagnostics to callers: a list
 * call fetches rows, and an ack call names the ids to acknowledge. Calls without a cursor go
 * through askCore with an empty or unacknowledged answer as fallback. With a cursor, decision
 * evidence and diagnostics demand a core of cursor version 1 and throw otherwise, while location
 * proof makes its own check inside askCore.
 */
import type {
  AttendanceCoreNativeModule,
  NativeQueueAckAnswer,
  NativeQueueCursorArguments,
  NativeQueuePage,
} from '#platform/attendanceCore';
import { askCore, resolveAttendanceCore } from './nativeModule';

/**
 * Plain rows or a page object: callers have to tell the two apart, since the type does not tie the
 * page form to the cursor.
 */
type QueueRows = Record<string, unknown>[] | NativeQueuePage;

type OwnedQueueMethod =
  | 'listPendingDecisionEvidence'
  | 'ackDecisionEvidenceSync'
  | 'listPendingAttendanceDiagnostics'
  | 'ackAttendanceDiagnosticsSync';

/** The cursor forms that the core says it speaks; 0 for one that it does not. */
export const queueCursorVersions = {
  decisionEvidence: () => (resolveAttendanceCore()?.decisionEvidenceQueueCursorVersion === 1 ? 1 : 0),
  diagnostics: () => (resolveAttendanceCore()?.diagnosticQueueCursorVersion === 1 ? 1 : 0),
  locationProof: () => {
    const version = resolveAttendanceCore()?.locationProofCursorVersion;
    return version === 1 || version === 2 ? version : 0;
  },
};

/**
 * An owner's page may only come from a core that knows owners:
 * the plain form would hand over the rows of every worker.
 */
function requireOwnedQueue(method: OwnedQueueMethod, cursorVersion: number): AttendanceCoreNativeModule {
  const core = resolveAttendanceCore();
  // Throws instead of answering with an empty list, which a caller could take for a queue with
  // nothing left. The method check is also what the non-null assertions at the call sites rest on.
  if (!core?.[method] || cursorVersion !== 1) throw new Error('native_owned_queue_cursor_unavailable');
  return core;
}

/**
 * Versions 1 and 2 both pass here, unlike the owned queues, which take only 1.
 */
function requireLocationProofCursor(): void {
  if (queueCursorVersions.locationProof() === 0) throw new Error('native_location_proof_cursor_unavailable');
}

/**
 * Counts nothing as acknowledged: two ids give acked 0 and requested 2, so the caller can see that
 * the rows are still pending.
 */
function notAcked(ids: string[], reason = 'attendance_core_unavailable'): NativeQueueAckAnswer {
  return { acked: 0, requested: ids.length, reason };
}

export const evidenceQueues = {
  getDecisionEvidence: (query?: unknown) => askCore((core) => core.getDecisionEvidence(query), []),

  async listPendingDecisionEvidence(limit: number, cursor?: NativeQueueCursorArguments | null): Promise<QueueRows> {
    if (!cursor) return askCore<QueueRows>((core) => core.listPendingDecisionEvidence?.(limit), []);
    // The core that was checked is called directly, without askCore and its fallback, so a
    // rejection reaches the caller.
    const core = requireOwnedQueue('listPendingDecisionEvidence', queueCursorVersions.decisionEvidence());
    return core.listPendingDecisionEvidence!(limit, cursor);
  },

  async ackDecisionEvidenceSync(
    ids: string[],
    cursor?: NativeQueueCursorArguments | null,
  ): Promise<NativeQueueAckAnswer> {
    if (!cursor) return askCore((core) => core.ackDecisionEvidenceSync?.(ids), notAcked(ids));
    const core = requireOwnedQueue('ackDecisionEvidenceSync', queueCursorVersions.decisionEvidence());
    return core.ackDecisionEvidenceSync!(ids, cursor);
  },

  async listPendingLocationProofSamples(limit: number, cursor?: NativeQueueCursorArguments | null): Promise<QueueRows> {
    return askCore<QueueRows>((core) => {
      // A core without this method yields undefined here even when a cursor is given; the cursor
      // error is kept for a core that has the method but speaks no known cursor form.
      if (!cursor || !core.listPendingLocationProofSamples) return core.listPendingLocationProofSamples?.(limit);
      requireLocationProofCursor();
      return core.listPendingLocationProofSamples(limit, cursor);
    }, []);
  },

  async ackLocationProofSamples(
    ids: string[],
    cursor?: NativeQueueCursorArguments | null,
  ): Promise<NativeQueueAckAnswer> {
    return askCore(
      (core) => {
        if (!cursor || !core.ackLocationProofSamples) return core.ackLocationProofSamples?.(ids);
        // Checked before the ids are handed over, so a core that speaks no known cursor form is
        // not asked to acknowledge by one.
        requireLocationProofCursor();
        return core.ackLocationProofSamples(ids, cursor);
      },
      notAcked(ids, 'attendance_core_location_proof_unavailable'),
    );
  },

  async listPendingAttendanceDiagnostics(
    limit: number,
    cursor?: NativeQueueCursorArguments | null,
  ): Promise<QueueRows> {
    if (!cursor) return askCore<QueueRows>((core) => core.listPendingAttendanceDiagnostics?.(limit), []);
    const core = requireOwnedQueue('listPendingAttendanceDiagnostics', queueCursorVersions.diagnostics());
    return core.listPendingAttendanceDiagnostics!(limit, cursor);
  },

  async ackAttendanceDiagnosticsSync(
    ids: string[],
    cursor?: NativeQueueCursorArguments | null,
  ): Promise<NativeQueueAckAnswer> {
    // Without a cursor only the ids go to the core, and no cursor version is demanded.
    if (!cursor) return askCore((core) => core.ackAttendanceDiagnosticsSync?.(ids), notAcked(ids));
    const core = requireOwnedQueue('ackAttendanceDiagnosticsSync', queueCursorVersions.diagnostics());
    return core.ackAttendanceDiagnosticsSync!(ids, cursor);
  },
};
