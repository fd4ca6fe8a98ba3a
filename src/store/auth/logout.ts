/*
 * Ends the worker's session on this phone, by a sign-out or because the session was found invalid.
 * Both ways do their work inside commits.inTurn. A sign-out notes the token for the server, wipes
 * the credentials, counts unsent work, resets the state and then decides about local data: delete
 * it, or keep it and leave a marker. The invalid way skips that decision and asks for a new
 * sign-in. If the credentials cannot be wiped, both go on as signed out and try the wipe again
 * every 30 seconds while nobody is signed in.
 */
import { keyValue } from '#platform/keyValue';
import { captureLegacyOwnerBeforeAuthChange } from '@/database/offlineV2/legacyOwner';
import { singleFlight } from '@/utils/async';
import { phoneTime, timers } from '@/utils/time';
import type { AuthContext } from './context';
import { wipeCredentials } from './credentials';
import { rememberLeftSession } from './leftSessions';
import { type CompleteSessionOwner, isCompleteOwner } from './owner';
import { askPartner, type CriticalUnsyncedSummary, type PreservedWorkerBreakdown, takeStep } from './partners';
import {
  clearInvalidSessionCredentials,
  clearWorkerNotificationPrivacyState,
  keepBeyondSession,
  SIGNED_OUT,
} from './sessionEnd';
import { captureAuthTransitionEvent, ownerOf, type SessionEvent } from './timeline';
import type { AuthActions, AuthFields } from './types';

/**
 * Written when a sign-out keeps local data, and removed by a later sign-out that could clear or
 * purge.
 */
const PRESERVED_KEY = '@logout_preserved_critical_sync_v1';
const LAST_LOCATION_KEY = '@time_tracking_last_location';
const WIPE_AGAIN_AFTER_MS = 30_000;

interface UnsentWork {
  summary: CriticalUnsyncedSummary;
  breakdown: PreservedWorkerBreakdown;
}

/**
 * 'leave' touches neither rows nor marker, and the two 'preserve' decisions keep the rows and
 * write the marker. 'clear' empties the stores for everyone, while 'purgeOwn' removes only the
 * leaving worker's rows because others have rows here too.
 */
export type LocalDataDecision = 'leave' | 'preserve' | 'clear' | 'purgeOwn' | 'preserveForUnknownOwner';

/** Only a complete count without anything unsent, for a known worker, lets local data go. */
export function decideLocalData(owner: CompleteSessionOwner | null, unsent: UnsentWork | null): LocalDataDecision {
  if (!unsent) return 'leave';
  const { summary, breakdown } = unsent;
  // An incomplete count is treated like unsent work: totalCritical 0 with complete false still
  // gives 'preserve'.
  if (summary.hasCritical || summary.complete !== true) return 'preserve';
  const hasForeignRows = breakdown.hasForeignWorkerRows || breakdown.foreignWorkerPreservedRows > 0;
  // Without a known worker nothing is deleted. Two foreign rows then give
  // 'preserveForUnknownOwner', and none gives 'leave'; with a known worker the same counts give
  // 'purgeOwn' and 'clear'.
  if (!owner) return hasForeignRows ? 'preserveForUnknownOwner' : 'leave';
  return hasForeignRows ? 'purgeOwn' : 'clear';
}

export function createLogout(context: AuthContext): Pick<AuthActions, 'logout' | 'markSessionInvalid'> {
  const { commits, consent, getState, setState, partners } = context;

  // Gives both counts or null, never one of them alone. A missing engine, a failure and an answer
  // that takes longer than the partner limit all end as null, which decideLocalData turns into
  // 'leave'.
  async function countUnsentWork(workerId: string | undefined): Promise<UnsentWork | null> {
    const syncEngine = partners.find('offlineSyncService');
    if (!syncEngine) return null;
    const summary = await askPartner(() => syncEngine.getCriticalUnsyncedSummary(workerId));
    const breakdown = summary && (await askPartner(() => syncEngine.getPreservedWorkerBreakdown(workerId)));
    return breakdown && { summary, breakdown };
  }

  async function markPreserved(leaving: AuthFields, unsent: UnsentWork, reason?: string): Promise<void> {
    // A sign-out without anybody signed in knows less than the one before it.
    if (!leaving.workerId && (await keyValue.getItem(PRESERVED_KEY))) return;
    // With a reason the marker names no worker, even if the state holds an id: the owner was
    // incomplete, for example because the company is not known.
    const marker = {
      timestamp: phoneTime.now(),
      workerId: reason ? null : leaving.workerId,
      companyId: leaving.user?.companyId,
      // What could not be counted is taken for unsent, also by those who read this later.
      summary: { ...unsent.summary, hasCritical: unsent.summary.hasCritical || !unsent.summary.complete },
      preservedWorkerBreakdown: unsent.breakdown,
      reason,
    };
    await keyValue.setItem(PRESERVED_KEY, JSON.stringify(marker));
  }

  /** False as soon as one store finds something unsent of anybody, or cannot be read. */
  async function clearEverything(): Promise<boolean> {
    // The stores are asked in turn and the first refusal stops the rest, so the second may refuse
    // after the first is already empty. The caller then writes the marker for what remains. A
    // store that is not registered counts as having nothing.
    for (const name of ['offlineDb', 'offlineV2Store'] as const) {
      const store = partners.find(name);
      if (store && !(await askPartner(() => store.clearAllDataWhenSent()))) return false;
    }
    await takeStep(() => partners.find('offlineSyncService')?.clearExpiredTokenQueue());
    return true;
  }

  // Each step stands alone: if one store fails or is silent, the next is still purged for this
  // worker.
  async function purgeOwn({ companyId, workerId }: CompleteSessionOwner): Promise<void> {
    await takeStep(() => partners.find('offlineDb')?.purgeWorkers(companyId, [workerId]));
    await takeStep(() => partners.find('offlineV2Store')?.purgeWorkers(companyId, [workerId]));
    await takeStep(() => partners.find('offlineSyncService')?.clearExpiredTokenQueueForWorker(companyId, workerId));
    console.warn(
      `[Auth] Scoped logout cleanup preserved foreign worker offline rows while removing local data for worker ${workerId}`,
    );
  }

  /** Asked for by any caller of the sign-out under way. */
  let mustKeepLocalData = false;

  async function settleLocalData(leaving: AuthFields, unsent: UnsentWork | null): Promise<void> {
    // isCompleteOwner turns down ids with spaces around them, so they are trimmed first: ' 12 '
    // becomes '12' and is accepted, while '  ' becomes '' and leaves the owner unknown.
    const named = { companyId: leaving.user?.companyId?.trim(), workerId: leaving.workerId?.trim() };
    const owner = isCompleteOwner(named) ? named : null;
    const decision = decideLocalData(owner, unsent);
    if (decision === 'leave' || !unsent) return;
    // Only the deleting decisions are held back. The marker stays as it was, since nothing has
    // been newly preserved or cleared.
    if (mustKeepLocalData && (decision === 'clear' || decision === 'purgeOwn')) return;

    if (decision === 'preserveForUnknownOwner') {
      await markPreserved(leaving, unsent, 'foreign_rows_preserved_unknown_worker_scope');
      console.warn(
        '[Auth] Skipping destructive logout cleanup because foreign worker rows exist and current worker scope is unavailable',
      );
      return;
    }
    // The owner is there: decideLocalData answers 'purgeOwn' only for a known one.
    if (decision === 'purgeOwn') await purgeOwn(owner!);
    // A 'clear' that a store refuses ends like 'preserve', because the store has looked at its own
    // rows later than the count did.
    if (decision === 'preserve' || (decision === 'clear' && !(await clearEverything()))) {
      await markPreserved(leaving, unsent);
      const { legacyCritical, expiredCritical, offlineV2Critical } = unsent.summary;
      console.warn(
        `[Auth] Preserving local critical offline data on logout (legacy=${legacyCritical}, expired=${expiredCritical}, offlineV2=${offlineV2Critical})`,
      );
      return;
    }
    // Reached only after a full clear or a purge of the worker's own rows.
    await keyValue.removeItem(PRESERVED_KEY);
  }

  /** A full disk may not even take the note that the session is over, and the next start would take it up again. */
  function wipeAgainLater(): void {
    timers.setTimeout(() => {
      // The check belongs inside the turn: in 30 seconds the next worker may have signed in, and
      // the wipe would then take the new credentials.
      void commits.inTurn(async () => {
        if (!getState().isAuthenticated) await wipeCredentials().catch(wipeAgainLater);
      });
    }, WIPE_AGAIN_AFTER_MS);
  }

  /** Answers who signed out. The next worker's sign-in waits until all of this is done. */
  async function signOut(): Promise<AuthFields> {
    // First: after a process that died half-way nobody is signed in, and nobody would stop the core any more.
    await takeStep(() => partners.find('masterTrackingService')?.destroy({ afterVisit: true }));
    await takeStep(() => captureLegacyOwnerBeforeAuthChange());
    // Taken before the state is reset, since the count, the decision on local data and the closing
    // event all need to know who left.
    const leaving = getState();
    await takeStep(() => partners.find('attendanceRecoveryService')?.clearForLogout());
    await keepBeyondSession(context);
    // Must come before the wipe, after which the token could no longer be handed to the server. If
    // the process dies in between, createEndLeftSessions drops the note, as the session is still
    // held.
    await takeStep(() => rememberLeftSession(leaving.sessionToken));
    // A failed wipe is only noted here, so that the state is still reset and the remaining steps
    // still run.
    const isWiped = await wipeCredentials().then(
      () => true,
      () => false,
    );
    await consent.removeAll();
    await clearWorkerNotificationPrivacyState(context);
    await takeStep(() => partners.find('mobileConfigService')?.clearCache());
    await takeStep(() => partners.find('pontajModeService')?.destroy());
    // The counts are those of the worker whom the state names.
    const unsent = await countUnsentWork(leaving.workerId ?? undefined);

    commits.begin();
    // From here on getState() names nobody, so the steps below work with leaving and with the
    // counts taken above.
    setState({ ...SIGNED_OUT, needsReLogin: false });

    await takeStep(() => partners.find('offlineSyncService')?.stopAutoSync());
    await takeStep(() => partners.find('activityCollectionService')?.stopCollection());
    await keyValue.removeItem(LAST_LOCATION_KEY).catch(() => undefined);
    await settleLocalData(leaving, unsent).catch(() => undefined);
    if (!isWiped) wipeAgainLater();
    return leaving;
  }

  const endSession = singleFlight(async () => {
    consent.invalidateTrackingConsentHydration();
    const isStillHeld = commits.beginEnding();
    // The turn may come only after a sign-in that was queued earlier. If the session is no longer
    // held but nobody is signed in, the sign-out still runs and cleans up.
    const left = await commits.inTurn(async () => {
      // A sign-in that was already being stored has taken this session's place: the new one is not ours to end.
      if (!isStillHeld() && getState().isAuthenticated) return null;
      return signOut();
    });
    if (left) await captureAuthTransitionEvent({ code: 'logout_completed', ...ownerOf(left) });
    mustKeepLocalData = false;
  });

  return {
    logout({ keepLocalData = false } = {}) {
      // A caller can add the wish to keep local data but not take it back: true followed by false
      // stays true. It is set before endSession, so it also reaches a sign-out already under way,
      // as long as settleLocalData has not yet looked.
      mustKeepLocalData ||= keepLocalData;
      return endSession();
    },

    async markSessionInvalid(givenReason) {
      const isUntouched = commits.watch();
      if (!isUntouched()) return;
      const reason = givenReason || 'unspecified';
      const event = await commits.inTurn(async (): Promise<SessionEvent | null> => {
        // Asked again because the session may have changed while this waited for its turn.
        if (!isUntouched()) return null;
        await captureLegacyOwnerBeforeAuthChange().catch(() => undefined);
        // Read before the state is reset, for the event below.
        const owner = ownerOf(getState());
        const isWiped = await clearInvalidSessionCredentials(context).then(
          () => true,
          () => false,
        );
        setState({ ...SIGNED_OUT, needsReLogin: true, isDismissed: true });
        if (!isWiped) wipeAgainLater();
        const code = 'session_marked_invalid';
        return isWiped ? { code, ...owner, metadata: { reason } } : { code, metadata: { reason, fallback: true } };
      });
      if (event) await captureAuthTransitionEvent(event);
    },
  };
}
