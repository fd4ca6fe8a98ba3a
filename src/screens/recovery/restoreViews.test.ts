/*
 * Checks with tables of cases which kind of view follows from a saved draft, a receipt and a
 * paused phone, which actions that view offers, and which failure a thrown message turns into. The
 * functions under test are pure, so nothing is rendered or mocked. The fixtures are partial
 * objects behind casts: a function that starts to read another field finds it undefined here until
 * the fixture gets it.
 */
import type { RestoreDraft, RestoreReceipt } from '@/services/recovery/formats';
import { deriveRestoreRequestView, restoreProgressView, restoreRequestFailure } from './restoreViews';

const draft = { requestId: 'request' } as RestoreDraft;
/**
 * Expects revision 2, which receipt() also gives by default, so the cancellation counts as current
 * until a case overrides the receipt with revision 3.
 */
const cancelling = { ...draft, cancellation: { operationId: 'o', restoreId: 'r', expectedRevision: 2 } };
/**
 * An empty transfer is enough, because the view looks at its presence and not at its content.
 */
const moving = { ...draft, transfer: {} } as RestoreDraft;
const receipt = (status: RestoreReceipt['status'], more = {}) => ({ status, revision: 2, ...more }) as RestoreReceipt;

type State = [
  kind: string,
  draft: RestoreDraft | null,
  receipt: RestoreReceipt | null,
  isPaused: boolean,
  can: string[],
];

test.each<State>([
  ['choose', null, null, false, ['canBrowse']],
  ['local', draft, null, false, ['canResume']],
  ['requested', draft, receipt('requested'), false, ['canCancel']],
  ['approved', draft, receipt('approved'), false, ['canPrepare', 'canCancel']],
  ['cancellation_pending', cancelling, null, false, []],
  ['cancellation_pending', cancelling, receipt('approved'), false, ['canResume']],
  ['cancellation_changed', cancelling, receipt('approved', { revision: 3 }), false, ['canCancel']],
  ['release_pending', cancelling, receipt('cancelled'), true, ['canFinishCancel']],
  ['cancelled', cancelling, receipt('cancelled'), false, ['canBrowse']],
  ['rejected', draft, receipt('rejected'), false, ['canBrowse']],
  ['transfer_pending', moving, receipt('approved'), true, ['canContinue']],
  ['transfer_pending', draft, receipt('approved', { transfer: {} }), true, ['canContinue']],
  ['release_pending', moving, receipt('rejected'), true, ['canFinishCancel']],
  ['rejected', moving, receipt('rejected'), false, ['canBrowse']],
  ['transfer_pending', moving, null, true, []],
])('%s offers what can be done next', (kind, saved, answered, capturePaused, can) => {
  const view = deriveRestoreRequestView({ draft: saved, receipt: answered, capturePaused });
  // Keeps the names of the flags that are exactly true, in the order in which the view builds
  // them. The expected lists depend on that order: canPrepare stands before canCancel.
  const offered = Object.entries(view).flatMap(([name, value]) => (value === true ? [name] : []));
  expect([view.kind, offered]).toEqual([kind, can]);
});

test.each(['other_company', 'colleague'] as const)('what holds the phone for %s can only be left', (heldFor) => {
  // By itself the approved receipt would offer canPrepare and canCancel, so this input shows that
  // heldFor overrides it. The pause matters too: without it the view carries no leaving question.
  const held = { draft, receipt: receipt('approved'), capturePaused: true, heldFor };
  const view = deriveRestoreRequestView(held);
  expect(view).toMatchObject({ kind: heldFor, leaving: expect.anything() });
  expect(Object.values(view)).not.toContain(true);
});

test('a review after the move does not look like one before it', () => {
  const review = { stage: 'review', progress: {} } as Parameters<typeof restoreProgressView>[0];
  expect([restoreProgressView(review).completedSteps, restoreProgressView(review, true).completedSteps]).toEqual([
    0, 2,
  ]);
});

test.each([
  ['review', false, 'restore_hold_scope_changed'],
  ['update', false, 'restore_hold_unsupported'],
  ['nonempty', false, 'Atomic transaction failed [restore_capture_hold]: recovery_restore_target_not_empty'],
  ['space', true, 'recovery_restore_storage_reserve'],
  ['review', false, 'recovery_restore_storage_unknown'],
  ['access', false, 'recovery_owner_changed'],
  ['changed', true, 'recovery_restore_local_changed'],
  ['active', true, 'recovery_restore_active'],
  ['review', false, 'recovery_restore_activation_invalid'],
  ['clock', true, 'Atomic transaction failed [restore_candidate_activation]: recovery_restore_activation_clock'],
  ['unconfirmed', true, 'recovery_restore_local_key'],
  ['unconfirmed', true, 'recovery_network_pending'],
])('%s (to be tried again: %s) is the answer to %s', (kind, canRetry, code) => {
  // Title and body stay out of the comparison, so the wording can change without touching this
  // table.
  expect(restoreRequestFailure(new Error(code))).toMatchObject({ kind, canRetry });
});

test('what was thrown without being an error is unconfirmed', () => {
  // The string contains the marker of the active kind, but text is taken from Error objects only,
  // so it is not matched.
  expect(restoreRequestFailure('recovery_restore_active').kind).toBe('unconfirmed');
});
