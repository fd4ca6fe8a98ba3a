/*
 * Keeps the worker's answer on tracking in step between the auth state, the records on the phone
 * and the server. A load reads the phone first, withdrawal before choice, and asks the server only
 * afterwards, if no withdrawal stands and there is a session token. The actions a worker takes
 * begin by making every earlier guard void, and steps that wait check their guard before they
 * touch the state, so a late answer cannot land on another sign-in. An acceptance must be
 * confirmed by the server before it is stored, while a refusal or withdrawal made in the settings
 * counts on the phone first and is sent afterwards.
 */
import { keyValue } from '#platform/keyValue';
import { consentWithdrawalService } from '@/services/workerSession/consentWithdrawalService';
import {
  normalizeWorkerNoticeStatus,
  sendWorkerNoticeAcknowledgment,
} from '@/services/workerSession/workerNoticeClient';
import { computeConsentPolicyDocHash } from '@/utils/consentPolicyHash';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { officeTime, phoneTime, timers } from '@/utils/time';
import {
  CONSENT_KEY,
  type ConsentGuard,
  type TrackingChoice,
  type TrackingConsentRecord,
  WITHDRAWAL_KEY,
} from './consentRecords';
import type { AuthContext } from './context';
import { isCompleteOwner } from './owner';
import { takeStep } from './partners';
import { askServer, type ServerAnswer } from './serverRequest';
import { readServerErrorCode } from './sessionErrors';
import type { AuthActions, AuthFields, WorkerNoticeStatus } from './types';

type ConsentActions = Pick<
  AuthActions,
  | 'loadTrackingConsent'
  | 'setTrackingConsent'
  | 'clearTrackingConsent'
  | 'acknowledgeWorkerNotice'
  | 'continueWithoutPublishedNotice'
>;

const SESSION_EXPIRED = 'Sesiunea a expirat. Deschide din nou linkul primit prin SMS.';
const NO_NETWORK = 'Ai nevoie de internet ca să pornești Orvanta. Încearcă din nou când ai semnal.';
const CANNOT_START = 'Nu s-a putut porni Orvanta. Încearcă din nou peste câteva minute.';

/**
 * Stands in where the server names no version, and marks the decisions that come from a notice or
 * from going on without one.
 */
const DISCLOSURE_VERSION = '1.0';
const RETRIES = 3;

/**
 * Differs from the null that hasTrackingConsent holds after a change of user: false means that the
 * records were looked at and no choice counts.
 */
const UNDECIDED = { hasTrackingConsent: false, trackingConsentAccepted: null, trackingConsentVersion: null };

/**
 * hasTrackingConsent tells that a choice exists, not that it was a yes: a refusal gives true here,
 * with trackingConsentAccepted false.
 */
function choiceFields({ accepted, version }: TrackingChoice): Partial<AuthFields> {
  return { hasTrackingConsent: true, trackingConsentAccepted: accepted, trackingConsentVersion: version };
}

/** A refusal that the server cannot know of; whatever it still holds is older. */
function standsAgainstServer(choice: TrackingChoice | null): boolean {
  // Once markSent has taken the unsent mark away, a refusal no longer stands here, and a later
  // acceptance on the server may replace it.
  return choice?.accepted === false && Boolean(choice.unsent || choice.localOnly);
}

function rejectsSession({ status, body }: ServerAnswer): boolean {
  return status === 401 || status === 403 || readServerErrorCode(body) === 'invalid_session';
}

/**
 * A successful HTTP status is not enough: the body has to say success as well, or the choice
 * counts as not received.
 */
function isConfirmed({ ok, body }: ServerAnswer): boolean {
  return ok && isRecord(body) && body.success === true;
}

function describeSending(): string {
  return JSON.stringify({ platform: 'mobile', timestamp: officeTime.now() });
}

export function createConsentActions(context: AuthContext, refreshSession: () => Promise<boolean>): ConsentActions {
  const { consent, getState, setState, httpUrl, partners } = context;

  /** Makes void whatever consent steps are under way, then guards this one. */
  function beginAction(): ConsentGuard {
    // The guard must take the number that the invalidation answers; with an older one it would be
    // void from the start.
    const version = consent.invalidateTrackingConsentHydration();
    return consent.consentGuard(getState(), version);
  }

  /** What is refused with its session goes out once more with the renewed one. Whether that has ended, the refresh says. */
  async function askAsWorker(
    guard: ConsentGuard,
    path: string,
    bodyWith: (sessionToken: string | null) => object = () => ({}),
  ): Promise<ServerAnswer> {
    // The token is read anew at each call, so that the second attempt carries the renewed one in
    // both the request and the body.
    const ask = () => {
      guard.assertCurrent();
      const { sessionToken } = getState();
      return askServer({ url: `${httpUrl}/consent/worker/${path}`, sessionToken, body: bodyWith(sessionToken) });
    };
    const answer = await ask();
    // There is one repeat at most, and its answer is final even if it is a rejection. When the
    // refresh fails, the caller gets the first answer.
    return rejectsSession(answer) && (await refreshSession().catch(() => false)) ? ask() : answer;
  }

  async function sendChoice(
    guard: ConsentGuard,
    sessionToken: string,
    trackingAccepted: boolean,
    version: string,
  ): Promise<ServerAnswer> {
    // A hash that cannot be computed does not hold the choice back; it goes out with policyDocHash
    // undefined.
    const policyDocHash = await computeConsentPolicyDocHash(version).catch(() => undefined);
    const bodyWith = (token: string | null) => ({
      sessionToken: token,
      trackingAccepted,
      policyDocHash,
      deviceInfo: describeSending(),
    });
    return consentWithdrawalService.replaceBy(sessionToken, guard.owner, isConfirmed, () =>
      askAsWorker(guard, 'accept', bodyWith),
    );
  }

  async function sendAcceptance(guard: ConsentGuard, sessionToken: string | null, version: string): Promise<void> {
    if (!sessionToken) throw new Error(SESSION_EXPIRED);
    // Whatever makes the sending reject is told to the worker as a missing network; an answer that
    // did arrive is judged below.
    const answer = await sendChoice(guard, sessionToken, true, version).catch(() => {
      throw new Error(NO_NETWORK);
    });
    guard.assertCurrent();
    // needsReLogin is read only now, after askAsWorker may have tried a refresh, so it tells an
    // ended session from a server that did not confirm.
    if (!isConfirmed(answer)) throw new Error(getState().needsReLogin ? SESSION_EXPIRED : CANNOT_START);
  }

  /** Never rejects: a refusal holds on the phone, and what could not be sent is sent at the next load. */
  async function sendRefusal(guard: ConsentGuard, refusal: TrackingChoice, sessionToken: string): Promise<void> {
    try {
      const answer = await sendChoice(guard, sessionToken, false, refusal.version);
      // markSent compares timestamps, so a refusal made in the meantime keeps its own unsent mark.
      if (isConfirmed(answer)) await consent.markSent(CONSENT_KEY, { ...refusal, owner: guard.owner });
    } catch {
      // Stays marked as unsent.
    }
  }

  async function stopTracking(): Promise<void> {
    // A service that is not found has nothing to stop, and the step passes without effect.
    await takeStep(() => partners.find('masterTrackingService')?.destroy());
  }

  async function tellActivityRecognition(accepted: boolean): Promise<void> {
    await takeStep(() => partners.find('activityRecognitionService')?.onTrackingConsentChanged(accepted));
  }

  /**
   * Stores a choice and lets it count. A refusal counts even when it cannot be stored; the failure is then answered,
   * to be reported once tracking has stopped.
   */
  async function applyChoice(
    guard: ConsentGuard,
    choice: TrackingChoice,
    workerNotice?: WorkerNoticeStatus,
  ): Promise<Error | null> {
    // A question that the server was asked before it had this choice may still be answered.
    guard.voidOthers();
    let failure: Error | null = null;
    try {
      await consent.persistConsentChoice(guard, choice, workerNotice);
    } catch (error) {
      // An acceptance that cannot be stored must not count, so it is thrown. So is a refusal whose
      // guard is void, since it belongs to a sign-in or action that is over.
      if (choice.accepted || !guard.current()) throw error;
      failure = error as Error;
      // Held in memory, the refusal goes before whatever is stored for this owner, so an older
      // acceptance on the disk cannot be read in its place.
      await consent.holdRefusal(CONSENT_KEY, { ...choice, owner: guard.owner });
    }
    guard.assertCurrent();
    // Without a notice the spread adds nothing, and the notice in the state stays as it is.
    setState({ ...(workerNotice && { workerNotice }), ...choiceFields(choice) });
    return failure;
  }

  async function queueWithdrawal(guard: ConsentGuard, timestamp: number, sessionToken: string): Promise<void> {
    const { isAuthenticated, user } = getState();
    // The owner is named only if the state still shows the same worker signed in and the owner is
    // complete; otherwise the withdrawal is queued without one.
    const isIdentified = isAuthenticated && isCompleteOwner(guard.owner) && user?.workerId === guard.owner.workerId;
    const owner = isIdentified ? guard.owner : undefined;
    // Until it is marked, the withdrawal is handed over again at each load.
    const markSent = () => consent.markSent(WITHDRAWAL_KEY, { timestamp, owner: guard.owner }).catch(() => undefined);
    try {
      await consentWithdrawalService.enqueue(sessionToken, owner);
      // Marked only after the queue has taken it: if the app ends between the two, the withdrawal
      // is handed over twice rather than lost.
      await markSent();
    } catch {
      // On a full disk only the server can keep it beyond this process.
      void consentWithdrawalService
        .deliverUnqueued(sessionToken, guard.current)
        .then((isDelivered) => (isDelivered ? markSent() : undefined));
    }
    // Not awaited, so the caller goes on without waiting for the network.
    void consentWithdrawalService.flushPending(sessionToken, undefined, owner);
  }

  /** Whether the worker has withdrawn, on this phone or in a message that still waits for the server. */
  async function takeUpWithdrawal(guard: ConsentGuard, sessionToken: string | null): Promise<boolean> {
    const withdrawal = await consent.readOwnWithdrawal(guard.owner);
    // Without a token the withdrawal keeps its mark and waits for a load that has one.
    if (withdrawal?.unsent && sessionToken && guard.current()) {
      await queueWithdrawal(guard, withdrawal.timestamp, sessionToken);
    }
    if (withdrawal) return true;
    // A refusal stored since then says the same, and the worker need not be asked again.
    const choice = await consent.readOwnChoice(guard.owner);
    // With a stored refusal the queue is not asked. With a stored acceptance, or no choice at all,
    // a message still waiting counts as a withdrawal.
    return choice?.accepted !== false && (await consentWithdrawalService.hasPendingOf(guard.owner));
  }

  async function takeUpNotice(guard: ConsentGuard): Promise<void> {
    const notice = normalizeWorkerNoticeStatus(await consent.readOwnNotice(guard.owner).catch(() => null));
    // The stored notice only fills a gap: one already in the state may have come from the server
    // and be newer.
    if (notice && getState().workerNotice === null && guard.current()) setState({ workerNotice: notice });
  }

  async function adoptServerChoice(guard: ConsentGuard, choice: TrackingChoice | null, answer: PlainRecord) {
    const accepted = answer.trackingAccepted === true;
    // For example, a phone holding accepted false with localOnly true keeps its refusal although
    // the server answers trackingAccepted true.
    if (accepted && standsAgainstServer(choice)) return;
    const { consentVersion } = answer;
    // A version that is missing, not a string or only blanks becomes '1.0'.
    const version = typeof consentVersion === 'string' && consentVersion.trim() ? consentVersion : DISCLOSURE_VERSION;
    // Nothing new: stored again, it would pass for another choice.
    if (choice?.accepted === accepted && choice.version === version && !standsAgainstServer(choice)) return;
    const adopted = { accepted, timestamp: phoneTime.now(), version };
    // An unsent refusal that the server also reports as a refusal gets this far too, and is stored
    // again without its mark.
    await consent.persistConsentChoice(guard, adopted);
    if (guard.current()) setState(choiceFields(adopted));
  }

  async function followCheck(guard: ConsentGuard, choice: TrackingChoice | null, answer: PlainRecord): Promise<void> {
    if (answer.reason === 'invalid_session') {
      // Only when a new sign-in is needed does the choice leave the state; otherwise what the
      // phone holds goes on counting.
      if (getState().needsReLogin) setState(UNDECIDED);
      return;
    }
    const notice = normalizeWorkerNoticeStatus(answer.notice);
    if (notice) {
      setState({ workerNotice: notice });
      await consent.persistNotice(guard, notice);
    }
    // If the server neither requires consent nor reports any, the phone's choice is left alone.
    if (answer.requiresConsent !== true) {
      if (answer.hasConsent === true) await adoptServerChoice(guard, choice, answer);
      return;
    }
    // Until the firm has published its notice there is nothing new to ask a worker who declined. Who agreed is asked by the
    // notice itself, and what he agreed to stands until he answers: his phone may lie in his pocket for days.
    if (choice && getState().workerNotice?.state === (choice.accepted ? 'needs_acknowledgment' : 'not_published')) {
      setState(choiceFields(choice));
      return;
    }
    // Reached, for instance, by a worker who declined and whose notice now needs acknowledgment:
    // the old choice goes, and the question is open again.
    await consent.removeChoice(guard);
    setState(UNDECIDED);
  }

  /** Null when the server gave no answer that counts; rejects when it could not be asked. */
  async function check(guard: ConsentGuard): Promise<PlainRecord | null> {
    const { ok, body } = await askAsWorker(guard, 'check');
    // Answering null here ends the matter for this load, whereas the rejection below leads to
    // retries, just as an unreachable server does.
    if (!ok) return null;
    if (!isRecord(body)) throw new Error('invalid_response');
    return body;
  }

  // Waits 2, 4 and then 8 seconds before the three attempts; a fourth call returns at once. Each
  // failure of the check schedules the next attempt.
  function retryCheck(guard: ConsentGuard, choice: TrackingChoice | null, retry = 1): void {
    if (retry > RETRIES) return;
    timers.setTimeout(
      async () => {
        if (!guard.current() || !getState().sessionToken) return;
        try {
          const answer = await check(guard);
          // Only a reported consent is taken over here. Any other answer ends the retries without
          // changing the state.
          if (!guard.current() || answer?.hasConsent !== true) return;
          // Caught on its own, so that a failure of storage does not pass for a failed check and
          // start another retry.
          await adoptServerChoice(guard, choice, answer).catch(() => undefined);
        } catch {
          retryCheck(guard, choice, retry + 1);
        }
      },
      2 ** retry * 1000,
    );
  }

  async function askForConsent(guard: ConsentGuard, choice: TrackingConsentRecord | null, sessionToken: string) {
    let latest = choice;
    if (choice?.unsent) {
      // The refusal goes out before the check, so that the server can take it into account in its
      // answer.
      await sendRefusal(guard, choice, sessionToken);
      if (!guard.current()) return;
      // Read again because a confirmed sending has removed the unsent mark, and the check must be
      // weighed against the record as it now stands.
      latest = await consent.readOwnChoice(guard.owner);
    }
    let answer: PlainRecord | null;
    try {
      answer = await check(guard);
    } catch {
      if (guard.current()) retryCheck(guard, latest);
      return;
    }
    if (answer && guard.current()) await followCheck(guard, latest, answer);
  }

  return {
    async loadTrackingConsent() {
      // Takes the present number without raising it: a load does not disturb an action under way,
      // but any action that begins later makes the load void.
      const guard = consent.consentGuard();
      const { sessionToken } = getState();
      // Both steps come before any reading: a refusal without an owner would not be recognised as
      // this worker's, and a held one gets another chance to be stored.
      await consent.migrateLegacyManualChoice().catch(() => undefined);
      await consent.storeHeldRefusal(guard.owner);
      if (!guard.current()) return;
      try {
        const isWithdrawn = await takeUpWithdrawal(guard, sessionToken);
        if (isWithdrawn && guard.current()) setState(UNDECIDED);
        await takeUpNotice(guard);
        // After a withdrawal the server is not asked, so an acceptance it still holds cannot come
        // back through the check.
        if (isWithdrawn || !guard.current()) return;

        const choice = await consent.readOwnChoice(guard.owner);
        if (!guard.current()) return;
        if (choice) setState(choiceFields(choice));
        else if (getState().hasTrackingConsent === null) setState(UNDECIDED);

        if (sessionToken) await askForConsent(guard, choice, sessionToken);
        else if ((await keyValue.getItem(CONSENT_KEY)) === null && guard.current()) setState(UNDECIDED);
      } catch (error) {
        // A refusal may lie where nothing could be read: the server's word must not go over it.
        if (!sessionToken) throw error;
        // Only a state that is still unloaded moves on to undecided; a choice already shown there
        // stays.
        if (guard.current() && getState().hasTrackingConsent === null) setState(UNDECIDED);
      }
    },

    async setTrackingConsent(trackingAccepted, version) {
      const guard = beginAction();
      const { sessionToken } = getState();
      // Rejects unless the server confirms, so that nothing is stored or started on an acceptance
      // it does not have.
      if (trackingAccepted) await sendAcceptance(guard, sessionToken, version);

      // JSON leaves out undefined, so a stored acceptance carries no unsent field.
      const unsent = trackingAccepted ? undefined : true;
      const choice = { accepted: trackingAccepted, timestamp: phoneTime.now(), version, unsent };
      const failure = await applyChoice(guard, choice);
      await tellActivityRecognition(trackingAccepted);
      if (trackingAccepted) return;

      // Tracking stops before the refusal is sent, so a slow network cannot prolong it.
      await stopTracking();
      guard.assertCurrent();
      if (sessionToken) await sendRefusal(guard, choice, sessionToken);
      // Reported last, when the refusal already counts, tracking has been told to stop and the
      // sending has been tried.
      if (failure) throw failure;
    },

    async clearTrackingConsent() {
      const guard = beginAction();
      const { sessionToken } = getState();
      // One timestamp serves both the record and the later markSent, which leaves a record with a
      // different one untouched.
      const timestamp = phoneTime.now();
      const withdrawal = { status: 'withdrawn', timestamp, owner: guard.owner, unsent: true } as const;
      let failure: unknown = null;
      try {
        await consent.persistWithdrawal(guard, withdrawal);
      } catch (error) {
        // A void guard means that the sign-in changed or another action began, and this withdrawal
        // must not be held over it.
        if (!guard.current()) throw error;
        failure = error;
        await consent.holdRefusal(WITHDRAWAL_KEY, withdrawal);
        guard.assertCurrent();
      }
      setState(UNDECIDED);
      await stopTracking();
      guard.assertCurrent();
      await tellActivityRecognition(false);
      if (sessionToken) await queueWithdrawal(guard, timestamp, sessionToken);
      if (failure) throw failure;
    },

    async acknowledgeWorkerNotice(input) {
      const guard = beginAction();
      const { sessionToken } = getState();
      if (!sessionToken) throw new Error(SESSION_EXPIRED);
      // Whoever chooses 'no_app' gives no phone access, even if the input says phoneAccessConsent
      // true.
      const phoneAccessConsent = input.choice !== 'no_app' && input.phoneAccessConsent;
      const { noticeId, textSha256, choice, comment, signatureSvg } = input;
      // A rejection here leaves the action before anything is stored, so the phone never shows a
      // notice as answered that could not be sent.
      const status = await consentWithdrawalService.replaceBy(
        sessionToken,
        guard.owner,
        () => true,
        () =>
          sendWorkerNoticeAcknowledgment(sessionToken, {
            noticeId,
            textSha256,
            choice,
            phoneAccessConsent,
            comment,
            signatureSvg,
            deviceInfo: describeSending(),
          }),
      );
      // Carries no unsent mark even when it is a refusal, because the acknowledgment has already
      // taken it to the server.
      const decision = { accepted: phoneAccessConsent, timestamp: phoneTime.now(), version: DISCLOSURE_VERSION };
      const failure = await applyChoice(guard, decision, status);
      await tellActivityRecognition(phoneAccessConsent);
      if (!phoneAccessConsent) await stopTracking();
      if (failure) throw failure;
      return status;
    },

    async continueWithoutPublishedNotice() {
      const guard = beginAction();
      // localOnly keeps this refusal from being sent at later loads, which send only what is
      // marked unsent, yet it still outweighs an acceptance on the server.
      const choice = { accepted: false, timestamp: phoneTime.now(), version: DISCLOSURE_VERSION, localOnly: true };
      const { workerNotice } = getState();
      // One that the phone knows of and cannot open counts as not published, until the server tells of it again.
      const isOutOfReach = workerNotice?.state === 'needs_acknowledgment';
      // Stored as not published, the notice lets followCheck keep the refusal; undefined leaves
      // any other notice as it was.
      const status = isOutOfReach ? { ...workerNotice, state: 'not_published' as const } : undefined;
      const failure = await applyChoice(guard, choice, status);
      if (failure) throw failure;
    },
  };
}
