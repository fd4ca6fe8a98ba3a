/*
 * Checks when a close guard is retained and when it is cleared, and with what reason. `decide`
 * builds the local evidence a case describes in a fresh store, reconciles the guard against it and
 * returns the decision as short text for the table. A last test runs the same reconciliation
 * against a simulated native core, whose guard really goes away.
 */
import type { NativeAttendanceOutboxRow } from '#platform/attendanceCore';
import { clock } from '#platform/clock';
import { checkIn, checkOut, OWNER, openTestStore } from '@/database/offlineV2/store/testing';
import { recordWorkday } from './checkoutCompletion/testing';
import { type NativeCloseGuardRequest, reconcileNativeCloseGuard } from './closeGuard';

const MINUTE = 60_000;
const NOW = Date.UTC(2026, 5, 15);

beforeEach(() => {
  // Stops the clock so that ages come out exact; one case lies a single millisecond past the
  // limit.
  jest.spyOn(clock, 'now').mockReturnValue(NOW);
});

interface Case {
  ageMs?: number;
  /**
   * Left out, it becomes 't'; null stays null and gives a guard without a transition.
   */
  transitionId?: string | null;
  /** Ages of native rows at the guard's site. */
  rows?: number[];
  projected?: boolean;
  claim?: string;
  completion?: string;
  companyId?: null;
  /**
   * Spread last into the request, so it can replace anything set before it.
   */
  caller?: Partial<NativeCloseGuardRequest>;
}

async function decide({ ageMs = 5 * MINUTE, transitionId = 't', rows = [], caller, ...local }: Case) {
  const { store, database } = await openTestStore();
  if (local.claim) {
    // A guard without a transition has its claim under 'row-0', the outbox id of the first native
    // row, so the claim can only be reached through that row.
    const claim = { companyId: 'company', claimKey: transitionId ?? 'row-0' };
    await store.acquireNativeCheckoutClaim({ ...OWNER, ...claim, projectId: 'site', claimOwner: 'sync' });
    await store.updateNativeCheckoutClaim({ ...claim, claimState: local.claim });
  }
  if (local.completion) {
    const visit = await store.commitCheckIn(checkIn('in'));
    await store.commitCheckOut(checkOut(visit, 'out', { operationId: 'native_checkout_complete_t' }));
    // Limited to the check-out, so the check-in's own operation keeps its state.
    await database.run("UPDATE outbox_v2 SET state = ? WHERE event_type = 'checkout_update'", [local.completion]);
  }
  const unresolvedNativeOutboxRows = rows.map(
    (age, index): NativeAttendanceOutboxRow => ({
      outboxId: `row-${index}`,
      operationId: `op-${index}`,
      createdAt: NOW - age,
      payload: { projectId: 'site', operationId: `transition-${index}` },
    }),
  );
  const resolveCloseGuard = jest.fn(async () => ({}));
  // The guard's site has blanks around it while rows and claims say 'site', so the cases that
  // match by site also cover trimming.
  const { resolution, reason } = await reconcileNativeCloseGuard({
    bridge: { resolveCloseGuard },
    offlineV2Store: store,
    companyId: local.companyId === null ? null : 'company',
    projection: {
      closeGuard: { siteId: ' site ', transitionId, startedAt: NOW - ageMs },
      recentTransition: local.projected
        ? { transitionSemantics: 'checkout', operationId: 't', siteId: 'site' }
        : undefined,
    },
    unresolvedNativeOutboxRows,
    reasonBase: 'startup_recovery',
    ...caller,
  });
  // The bridge must be told the same decision that the caller gets back.
  expect(resolveCloseGuard).toHaveBeenCalledWith(
    expect.objectContaining({ resolution, reason, closeGuardAgeMs: ageMs }),
  );
  return `${resolution} ${reason?.replace('startup_recovery:', '')}`;
}

/**
 * Past the ten minute limit, so a case that still retains the guard shows evidence that outweighs
 * its age.
 */
const OLD = 20 * MINUTE;
// Exactly ten minutes is not yet expired, one millisecond more is. A projected check-out keeps a
// guard only within that limit, whereas a waiting row, a claimed claim or a pending completion
// keeps it beyond. For a guard of five minutes that knows only its site, rows aged one and six
// minutes retain it, as just one came after its start; rows aged one and two minutes both did, and
// count as no evidence.
test.each<[string, Case]>([
  ['clear no_evidence', {}],
  ['clear no_evidence', { ageMs: 10 * MINUTE }],
  ['clear close_guard_ttl_expired', { ageMs: 10 * MINUTE + 1 }],
  ['retain native_exact_outbox', { ageMs: OLD, transitionId: 'transition-0', rows: [0] }],
  ['retain native_exact_outbox', { ageMs: OLD, caller: { nativeTransitionId: ' t ' }, claim: 'done' }],
  ['retain claim_claimed', { ageMs: OLD, claim: 'claimed' }],
  ['retain claim_retry_waiting_linkage', { claim: 'retry_waiting_linkage', completion: 'done' }],
  ['clear claim_done', { claim: 'done', projected: true }],
  ['clear close_guard_ttl_expired', { ageMs: OLD, claim: 'done' }],
  ['retain completion_outbox_pending', { ageMs: OLD, completion: 'pending' }],
  ['clear completion_outbox_done', { completion: 'done', projected: true }],
  ['retain native_exact_projection', { projected: true }],
  ['retain native_exact_projection', { projected: true, claim: 'done', companyId: null }],
  ['clear close_guard_ttl_expired', { projected: true, ageMs: OLD }],
  // A guard that knows only its site.
  ['retain native_same_site_fallback', { transitionId: null, rows: [MINUTE, 6 * MINUTE] }],
  ['clear no_evidence', { transitionId: null, rows: [MINUTE, 2 * MINUTE] }],
  ['retain claim_claimed', { transitionId: null, rows: [MINUTE], claim: 'claimed' }],
  ['clear close_guard_ttl_expired', { transitionId: null, rows: [MINUTE], projected: true, ageMs: OLD }],
  ['clear no_evidence', { transitionId: null, caller: { siteId: 'site', nativeOutboxId: 'row-9' } }],
])('%s with %j', async (expected, situation) => {
  expect(await decide(situation)).toBe(expected);
});

test('keeps the guard of a real core while its check-out waits, and takes it away afterwards', async () => {
  const { phone, leftRow } = await recordWorkday();
  // Replaces the fixed time set before each test, as the guard's age has to be measured on the
  // phone's own clock.
  jest.spyOn(clock, 'now').mockReturnValue(phone.now);
  const { store } = await openTestStore();
  const reconcile = async (unresolvedNativeOutboxRows: NativeAttendanceOutboxRow[]) => {
    const logger = jest.fn();
    // The projection is read anew on each call, so it shows what the previous call did to the
    // guard. Its recent transition is dropped to leave the waiting row as the evidence.
    await reconcileNativeCloseGuard({
      bridge: phone.module,
      offlineV2Store: store,
      companyId: 'company',
      projection: { ...(await phone.module.getUiProjection()), recentTransition: null },
      unresolvedNativeOutboxRows,
      reasonBase: 'sync_materialization',
      logger,
    });
    return logger.mock.calls;
  };
  expect(await reconcile([leftRow])).toMatchObject([[{ resolution: 'retain', claimKey: leftRow.operationId }]]);
  expect(await reconcile([])).toMatchObject([
    [{ resolution: 'clear', reason: 'sync_materialization:close_guard_ttl_expired' }],
  ]);
  // The call before cleared the guard in the core, so there is nothing left to decide or log. The
  // three calls depend on their order.
  expect(await reconcile([])).toEqual([]);
});
