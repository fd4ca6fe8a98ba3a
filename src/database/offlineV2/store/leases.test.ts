/*
 * Exercises two kinds of lease that the store hands out: a claim on one native check-out and a
 * convergence run of one worker. Each test opens a store of its own and passes `now` by hand, so
 * that silence, a clock set back and a takeover are plain arithmetic around `staleAfterMs` and
 * nothing has to wait. A lease goes from being taken, through updates or heartbeats, to a final
 * state, and the order of the calls within a test matters, since later expectations build on the
 * rows that earlier calls left.
 */
import type { NativeCheckoutClaimRequest } from './checkoutClaims';
import type { AuthorityConvergenceRunRequest } from './convergenceRuns';
import { NINE, OWNER, openTestStore } from './testing';

describe('native check-out claims', () => {
  // The request of the first owner, which the tests vary by spreading changes over it. With these
  // values the claim dates from NINE and may be silent for 60 seconds.
  const CLAIM: NativeCheckoutClaimRequest = {
    ...OWNER,
    claimKey: 'transition',
    nativeTransitionId: 'transition',
    projectId: 'site',
    claimOwner: 'first',
    staleAfterMs: 60_000,
    now: NINE,
  };

  test('of two owners at once one gets the claim, until it has been silent too long', async () => {
    const { store, journalStages } = await openTestStore();
    // Reduces the answer to its three flags, so that `toEqual` can compare all of them without the
    // stored claim.
    const outcome = async (change: Partial<NativeCheckoutClaimRequest>) => {
      const { acquired, stolen, terminal } = await store.acquireNativeCheckoutClaim({ ...CLAIM, ...change });
      return { acquired, stolen, terminal };
    };
    const held = { acquired: false, stolen: false, terminal: false };
    // Both calls start before either has finished. The one that comes second must get an ordinary
    // refusal, not an error from a duplicate row.
    expect(await Promise.all([outcome({}), outcome({ claimOwner: 'second' })])).toEqual([
      { acquired: true, stolen: false, terminal: false },
      held,
    ]);
    // The limit itself still belongs to the holder: after exactly 60,000 ms the claim stands, and
    // one millisecond more gives it away.
    expect(await outcome({ claimOwner: 'second', now: NINE + 60_000 })).toEqual(held);
    // Without `staleAfterMs` no silence is long enough, here 1e9 ms or more than eleven days.
    expect(await outcome({ claimOwner: 'second', now: NINE + 1e9, staleAfterMs: undefined })).toEqual(held);
    const stolen = { acquired: true, stolen: true, terminal: false };
    // This also shows that a refused attempt does not renew the claim. Had the one at NINE +
    // 60,000 touched it, its age would now be 1 ms and not 60,001.
    expect(await outcome({ claimOwner: 'second', now: NINE + 60_001 })).toEqual(stolen);
    // The journal holds the two changes of hands only; the three refusals in between leave no
    // stage.
    expect(await journalStages()).toEqual(['native_checkout_claim_acquired', 'native_checkout_claim_stolen']);

    // `done` is final: whoever asks afterwards is refused with `terminal`, which tells a finished
    // check-out from one that another owner is still working on.
    await store.updateNativeCheckoutClaim({ ...CLAIM, claimState: 'done' });
    expect(await outcome({ claimOwner: 'second' })).toEqual({ acquired: false, stolen: false, terminal: true });
    // A late update cannot reopen a finished claim. It is passed over without an error, so the
    // stored state has to be read to see that.
    await store.updateNativeCheckoutClaim({ ...CLAIM, claimState: 'claimed' });
    expect(await store.getNativeCheckoutClaim('company', 'transition')).toMatchObject({ claimState: 'done' });
  });

  test('a claim that a killed process left under a clock that was ahead keeps no check-out waiting', async () => {
    const { store } = await openTestStore();
    await store.acquireNativeCheckoutClaim(CLAIM);
    // The claim lies 60,001 ms in the future of this request. Its distance from now counts in both
    // directions; if only a positive age did, the check-out would wait until the clock had passed
    // NINE by another minute.
    const next = { ...CLAIM, claimOwner: 'second', now: NINE - 60_001 };
    expect(await store.acquireNativeCheckoutClaim(next)).toMatchObject({ stolen: true });
  });

  test('its owner takes a waiting claim up again with what is known of it', async () => {
    const { store } = await openTestStore();
    await store.acquireNativeCheckoutClaim(CLAIM);
    const waiting = { claimState: 'retry_waiting_linkage', entryId: 'entry', lastErrorCode: 'waiting' };
    // The update names another transition, yet the stored one stays: an id that the claim already
    // has is not overwritten.
    await store.updateNativeCheckoutClaim({ ...CLAIM, ...waiting, nativeTransitionId: 'other' });
    expect(await store.getNativeCheckoutClaim('company', 'transition')).toMatchObject({
      ...waiting,
      nativeTransitionId: 'transition',
    });
    // Taking it up again renews `updatedAt` and clears the error, but keeps `claimedAt` and the
    // entry found so far, so that the work need not look for its entry again.
    await store.acquireNativeCheckoutClaim({ ...CLAIM, now: NINE + 5 });
    expect(await store.getNativeCheckoutClaim('company', 'transition')).toMatchObject({
      claimState: 'claimed',
      claimedAt: NINE,
      updatedAt: NINE + 5,
      entryId: 'entry',
      lastErrorCode: null,
    });
  });

  test('a claim known by its native row is the same claim under its own key', async () => {
    const { store } = await openTestStore();
    // At first only the native row is known, so its id serves as the claim key and there is no
    // transition yet.
    const early = { ...CLAIM, claimKey: 'native-row', nativeOutboxId: 'native-row', nativeTransitionId: null };
    await store.acquireNativeCheckoutClaim(early);
    // Now the key is `transition`, and just `nativeOutboxId` ties the request to the earlier
    // claim. Matching by key alone would let a second owner work on the same check-out.
    const later = { ...CLAIM, nativeOutboxId: 'native-row' };
    expect(await store.acquireNativeCheckoutClaim({ ...later, claimOwner: 'second' })).toMatchObject({
      acquired: false,
    });
    const { claim, acquired } = await store.acquireNativeCheckoutClaim(later);
    // The answer carries the key under which the claim is stored, not the one asked for. Updates
    // have to use that key, as the one below does.
    expect([acquired, claim.claimKey]).toEqual([true, 'native-row']);
    expect(await store.getNativeCheckoutClaim('company', 'native-row')).toEqual(claim);
    await store.updateNativeCheckoutClaim({ companyId: 'company', claimKey: claim.claimKey, claimState: 'done' });
    expect(await store.acquireNativeCheckoutClaim(later)).toMatchObject({ terminal: true });
  });

  test('a claim that names nobody is refused', async () => {
    const { store } = await openTestStore();
    // An owner of blanks counts as none. Acquiring and updating check their input separately, each
    // with a message of its own.
    await expect(store.acquireNativeCheckoutClaim({ ...CLAIM, claimOwner: ' ' })).rejects.toThrow(
      'OfflineV2Store.acquireNativeCheckoutClaim invalid input',
    );
    await expect(store.updateNativeCheckoutClaim({ ...CLAIM, companyId: '' })).rejects.toThrow(
      'offline_v2_native_checkout_claim_update_company_scope_required',
    );
  });
});

describe('convergence runs', () => {
  // The request of the first pass, with 45 seconds of permitted silence. Its `repairMode` of
  // `debug` is stored as `standard`, as the first test expects.
  const RUN: AuthorityConvergenceRunRequest = {
    ...OWNER,
    targetFingerprint: 'target',
    repairMode: 'debug',
    leaseOwner: 'first',
    trigger: 'startup_scan',
    staleAfterMs: 45_000,
    now: NINE,
  };

  test('a worker has one run at a time, which passes towards the same state join', async () => {
    const { store } = await openTestStore();
    const first = await store.acquireAuthorityConvergenceRun(RUN);
    expect(first).toMatchObject({ acquired: true, joined: false, run: { repairMode: 'standard', startedAt: NINE } });
    // Same target and same mode: the second pass is told `acquired`, but the lease stays with the
    // first. A caller must look at `joined` to know whether the run is its own.
    const joined = await store.acquireAuthorityConvergenceRun({ ...RUN, leaseOwner: 'second', now: NINE + 1 });
    expect(joined).toMatchObject({
      acquired: true,
      joined: true,
      run: { runId: first.run.runId, leaseOwner: 'first' },
    });
    // One differing property is enough for a refusal, be it the target or the mode. Both requests
    // come at NINE, well before the run could count as silent.
    const other = { ...RUN, leaseOwner: 'second' };
    for (const refused of [{ targetFingerprint: 'other' }, { repairMode: 'qa' }]) {
      expect(await store.acquireAuthorityConvergenceRun({ ...other, ...refused })).toMatchObject({ acquired: false });
    }

    const { runId } = first.run;
    // Joining gives no right to keep the run alive; a heartbeat counts only from the owner of the
    // lease.
    expect(await store.heartbeatAuthorityConvergenceRun({ runId, leaseOwner: 'second' })).toBe(false);
    expect(await store.heartbeatAuthorityConvergenceRun({ runId, leaseOwner: 'first', heartbeatAt: NINE + 9 })).toBe(
      true,
    );
    // A run can be finished once. The second call finds it no longer active and answers false, so
    // a repeated end cannot replace the first outcome.
    const end = { runId, leaseOwner: 'first', outcome: 'stalled', status: 'abandoned', finishedAt: NINE + 10 };
    expect(await store.finishAuthorityConvergenceRun(end)).toBe(true);
    expect(await store.finishAuthorityConvergenceRun(end)).toBe(false);
    expect(await store.getActiveAuthorityConvergenceRun('company', 'worker')).toBeNull();
    // A stalled run is no longer active but still blocks, so the two lookups answer differently
    // here.
    expect(await store.getBlockingAuthorityConvergenceRun('company', 'worker')).toMatchObject({
      runId,
      status: 'abandoned',
      outcome: 'stalled',
      finishedAt: NINE + 10,
    });
  });

  test('a run whose pass fell silent gives way', async () => {
    const { store, database } = await openTestStore();
    await store.acquireAuthorityConvergenceRun(RUN);
    const next = { ...RUN, leaseOwner: 'second', targetFingerprint: 'other' };
    // Another target cannot join, so the second pass gets in only by replacing the run: refused
    // after 45,000 ms, let in after 45,001.
    const at = (now: number) => store.acquireAuthorityConvergenceRun({ ...next, now });
    expect(await at(NINE + 45_000)).toMatchObject({ acquired: false });
    expect(await at(NINE + 45_001)).toMatchObject({ acquired: true, staleLeaseReplaced: true });
    // The silent run is closed with a reason of its own and stays in the table; the new pass gets
    // a second row.
    expect(await database.all('SELECT status, outcome FROM authority_convergence_runs_v1 ORDER BY rowid')).toEqual([
      { status: 'abandoned', outcome: 'stale_lease_expired' },
      { status: 'active', outcome: null },
    ]);
    expect(await store.getBlockingAuthorityConvergenceRun('company', 'worker')).toMatchObject({ leaseOwner: 'second' });
  });

  test('a killed run that was begun under a clock a day ahead does not stand for that day', async () => {
    const { store } = await openTestStore();
    // The next request comes at NINE, so this run lies 86,400,000 ms in its future, far beyond the
    // 45,000 allowed. If a start to come counted as fresh, the worker would be blocked for a day
    // and 45 seconds.
    await store.acquireAuthorityConvergenceRun({ ...RUN, now: NINE + 86_400_000 });
    const next = { ...RUN, leaseOwner: 'second', targetFingerprint: 'other' };
    expect(await store.acquireAuthorityConvergenceRun(next)).toMatchObject({ staleLeaseReplaced: true });
  });
});
