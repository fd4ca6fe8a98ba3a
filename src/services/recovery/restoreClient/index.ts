/*
 * Lets a phone list the copies it may restore, request one, follow its state, transfer authority
 * or cancel. Each call goes through beginCall, which supplies the authority and the draft stored
 * for this owner. New intentions are saved in that draft before they are sent, and repeats send
 * the stored one with its ids unchanged. The draft therefore decides what may come next: a pending
 * transfer blocks cancelling, and a pending cancellation blocks a transfer.
 */
import {
  agreeIn,
  demand,
  importHash,
  isRestoreCandidate,
  isSameSource,
  isTerminalReceipt,
  type RestoreCandidate,
  type RestoreDraft,
  type RestoreReceipt,
} from '../formats';
import { CANDIDATES_PER_PAGE, checkedCandidatesPage, checkedReceipt, isCursor } from './answers';
import { beginCall, type RestoreClientDependencies } from './call';

export type { RestoreCandidatesPage } from './answers';
export { type RestoreClientDependencies, restoreIntentKey, signRestoreMessage } from './call';

const NOT_STARTED = 'recovery_restore_not_started';
const TRANSFER_PENDING = 'recovery_restore_transfer_pending';
const CANCEL_PENDING = 'recovery_restore_cancel_pending';

export type AttendanceRestoreClient = ReturnType<typeof createAttendanceRestoreClient>;

/** The phone's side of the backend's restore registry. Every call is signed with the install key. */
export function createAttendanceRestoreClient(dependencies: RestoreClientDependencies) {
  const { randomId, digest } = dependencies;
  return {
    async list(cursor: string | null = null) {
      const { authority, ask } = await beginCall(dependencies);
      demand(cursor === null || isCursor(cursor), 'recovery_restore_page');
      // The signed message carries the hash of the cursor, while the cursor itself travels in the
      // arguments.
      const cursorHash = cursor === null ? null : await digest(cursor);
      demand(cursor === null || importHash(cursorHash), 'recovery_restore_page');
      const limit = CANDIDATES_PER_PAGE;
      const message = ['attendance_recovery_restore_candidates_v1', authority.grantId, cursorHash, limit];
      return checkedCandidatesPage(await ask('query', 'listRestoreCandidates', { cursor, limit }, message), cursor);
    },

    async read(): Promise<{ draft: RestoreDraft | null; receipt: RestoreReceipt | null }> {
      const { draft, status, save } = await beginCall(dependencies);
      const receipt = draft && (await status(draft));
      // The caller gets the draft as it was before this mark; the next read returns it with
      // isRejected.
      if (receipt?.status === 'rejected' && !draft?.isRejected) await save({ ...draft!, isRejected: true });
      return { draft, receipt };
    },

    async request(candidate: RestoreCandidate): Promise<RestoreReceipt> {
      demand(isRestoreCandidate(candidate), 'recovery_restore_source_invalid');
      const { draft, status, send, saveAndSend } = await beginCall(dependencies);
      // Once the transferred copy is active on the phone, the server is not asked for its status,
      // and a new request replaces the draft.
      const isOver = draft?.transfer && (await dependencies.isActivated(draft.transfer.restoreId));
      if (draft && !isOver) {
        // A null receipt counts as still open, so a request that never arrived is sent again below
        // from the same draft.
        const receipt = await status(draft);
        // A closed request moves nothing any more, even when this phone had already asked for it.
        if (!receipt || !isTerminalReceipt(receipt)) {
          demand(!draft.transfer, TRANSFER_PENDING);
          demand(!draft.cancellation, CANCEL_PENDING);
          demand(isSameSource(draft.candidate, candidate), 'recovery_restore_active');
          return send(draft);
        }
      }
      return saveAndSend({ requestId: randomId(), candidate: { ...candidate } });
    },

    async resume(): Promise<RestoreReceipt> {
      const first = await beginCall(dependencies);
      const { draft } = first;
      demand(draft, NOT_STARTED);
      if (!draft.transfer) return first.send(draft);
      // Only the draft tells whether transfer authority is needed, so that is obtained in a second
      // call, and both calls must have found the same owner and draft.
      const second = await beginCall(dependencies, { transfer: true });
      first.checkOwner();
      demand(
        agreeIn(first.authority, second.authority, ['companyId', 'workerId', 'installKeyId', 'installId']) &&
          JSON.stringify(second.draft) === JSON.stringify(draft),
        'recovery_restore_local_changed',
      );
      return second.send(draft);
    },

    async transfer(receipt: RestoreReceipt, candidateHash: string): Promise<RestoreReceipt> {
      const { authority, draft, send, saveAndSend } = await beginCall(dependencies, { transfer: true });
      demand(draft, NOT_STARTED);
      const { restoreId, status, decision, transfer, revision } = checkedReceipt(receipt, authority, draft);
      demand(status === 'approved' && decision?.outcome === 'approved', 'recovery_restore_not_approved');
      demand(!draft.cancellation, CANCEL_PENDING);
      demand(importHash(candidateHash), 'recovery_restore_candidate_invalid');
      // A receipt from before the transfer gives its own revision, say 2; one from after it stands
      // at 3 but names 2 as expectedRevision. Both yield the same terms, so either can repeat the
      // stored transfer.
      const terms = {
        restoreId,
        expectedRevision: transfer?.expectedRevision ?? revision,
        expectedGeneration: decision.authorityGeneration ?? 0,
        candidateHash,
      };
      if (draft.transfer) {
        demand(agreeIn(draft.transfer, terms, Object.keys(terms)), 'recovery_restore_transfer_conflict');
        return send(draft);
      }
      // The receipt shows a transfer but the draft holds no operationId for it, so it cannot be
      // repeated as the same operation.
      demand(!transfer, 'recovery_restore_transfer_intent_missing');
      return saveAndSend({ ...draft, transfer: { ...terms, operationId: randomId() } });
    },

    async cancel(receipt: RestoreReceipt): Promise<RestoreReceipt> {
      const { authority, draft, saveAndSend } = await beginCall(dependencies);
      demand(draft, NOT_STARTED);
      const { restoreId, revision, transfer } = checkedReceipt(receipt, authority, draft);
      if (isTerminalReceipt(receipt)) return receipt;
      demand(!draft.transfer && !transfer, TRANSFER_PENDING);
      const stored = draft.cancellation;
      // The same restore at the same revision keeps its operationId; once the revision has moved
      // on, a new operation is made.
      const isRepeat = stored?.restoreId === restoreId && stored.expectedRevision === revision;
      const cancellation = isRepeat ? stored : { operationId: randomId(), restoreId, expectedRevision: revision };
      return saveAndSend({ ...draft, cancellation });
    },
  };
}
