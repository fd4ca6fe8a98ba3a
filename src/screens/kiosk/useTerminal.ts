import { useCallback, useEffect, useRef, useState } from 'react';
import { haptics } from '#platform/haptics';
import { useBackKeyWhile } from '@/hooks/useBackKeyWhile';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useLatest } from '@/hooks/useLatest';
import { failure, KIOSK_ERRORS } from '@/services/kiosk/errors';
import { kioskService } from '@/services/kiosk/kioskService';
import type { KioskAuthMethod, KioskAuthResult } from '@/services/kiosk/types';
import { readKioskManager } from '@/store/openKiosk';
import { timers } from '@/utils/time';
import { entryAfter, isErasing, isSubmittable, type PinKey } from './rules';
import { leaveForAccount, useExitWithoutPin } from './useExitWithoutPin';
import { type KioskView, useKioskRoster } from './useKiosk';

const PAUSE_MS = 200;
const RESULT_SHOWN_MS = 3000;
const QUESTION_SHOWN_MS = 15_000;
const LEFT_ALONE_MS = 30_000;
const VIBRATIONS = { success: [0, 100], failure: [0, 100, 100, 100] };

export interface ChosenWorker {
  id: string;
  name: string;
  /** Not to be checked in or out: it is the manager, who goes back to his own account. */
  isLeavingKiosk?: true;
}

/** What happens between a worker's stepping up to the kiosk and its answer. */
export function useTerminal({ status, workers }: KioskView, refresh: () => void) {
  const [mode, setMode] = useState<KioskAuthMethod>('nfc');
  const [worker, setWorker] = useState<ChosenWorker | null>(null);
  const [entry, setEntry] = useState('');
  const [isProcessing, setProcessing] = useState(false);
  const [result, setResult] = useState<KioskAuthResult | null>(null);
  // Keys and timers come faster than drawings.
  const live = useRef({
    entry: '',
    isProcessing: false,
    lastSubmitted: null as string | null,
    submission: null as ReturnType<typeof timers.setTimeout> | null,
  }).current;

  const enter = useCallback(
    (next: string) => {
      timers.clearTimeout(live.submission);
      live.entry = next;
      setEntry(next);
    },
    [live],
  );
  const choose = useCallback(
    (next: ChosenWorker | null) => {
      live.lastSubmitted = null;
      enter('');
      setWorker(next);
      // While he types.
      if (next) kioskService.preparePin(next.id).catch(() => undefined);
    },
    [live, enter],
  );

  const takeRoster = useCallback(() => {
    // It may have brought the PIN that was refused.
    live.lastSubmitted = null;
    refresh();
  }, [live, refresh]);
  useKioskRoster(status.config?.projectId, worker?.id, takeRoster);
  // Not by the roster: whoever is present leaves here, also when it no longer names him.
  useEffect(() => {
    if (worker && !workers.some(({ id }) => id === worker.id)) choose(null);
  }, [worker, workers, choose]);

  const latestStay = useLatest(stay);
  useEffect(() => {
    if (!result) return;
    haptics.vibrate(VIBRATIONS[result.success ? 'success' : 'failure']);
    // Below what he reads the names stand again: the next finger means them as soon as it sees them. He waits for no list.
    if (result.success && !result.question) choose(null);
    const timer = timers.setTimeout(
      () => {
        if (result.success || result.question) latestStay.current();
        else setResult(null);
      },
      result.question ? QUESTION_SHOWN_MS : RESULT_SHOWN_MS,
    );
    return () => timers.clearTimeout(timer);
  }, [result, latestStay, choose]);

  // Two workers may have the same PIN: the next one's must not count for a name that somebody left standing.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each key begins the wait anew
  useEffect(() => {
    if (!worker || isProcessing) return;
    const timer = timers.setTimeout(() => choose(null), LEFT_ALONE_MS);
    return () => timers.clearTimeout(timer);
  }, [worker, entry, isProcessing, choose]);

  const { exit, exitByLock, isAskedToSignOut, closeQuestion } = useExitWithoutPin();
  // Below the kiosk lies the account of the manager who opened it.
  useBackKeyWhile(true, () => {
    if (live.isProcessing) return;
    if (result) return stay();
    if (worker) choose(null);
    else leave();
  });

  function leave() {
    const manager = workers.find(({ id, hasPin }) => hasPin && id === readKioskManager());
    if (manager) choose({ id: manager.id, name: manager.name, isLeavingKiosk: true });
    else void exit();
  }

  const isFocused = useIsScreenFocused();
  useEffect(() => {
    if (!isFocused) return;
    return () => {
      timers.clearTimeout(live.submission);
      void kioskService.stopReading();
    };
  }, [isFocused, live]);

  async function authenticate(run: () => Promise<KioskAuthResult>, errorOfThrow: string) {
    live.isProcessing = true;
    setProcessing(true);
    setResult(null);
    const answer: KioskAuthResult = await run().catch(() => failure(errorOfThrow));
    const isOver = answer.success && worker?.isLeavingKiosk;
    if (!answer.cancelled && !isOver) setResult(answer);
    live.isProcessing = false;
    setProcessing(false);
    refresh();
    return answer;
  }

  async function submit(workerId: string, pin: string) {
    if (live.isProcessing) return;
    if (pin === live.lastSubmitted) {
      setResult(failure(KIOSK_ERRORS.wrongPin));
      return enter('');
    }
    const isLeaving = worker?.isLeavingKiosk;
    const { success, error } = await authenticate(
      () => (isLeaving ? kioskService.confirmPin(workerId, pin) : kioskService.authenticateWithPin(workerId, pin)),
      KIOSK_ERRORS.authentication,
    );
    if (isLeaving && success) {
      await leaveForAccount();
      return choose(null);
    }
    // Strangers may have locked her PIN, or the phone may be too full to count a try.
    if (isLeaving && error !== KIOSK_ERRORS.wrongPin) await exitByLock();
    // The same wrong digits are not counted twice. After any other failure they are what the worker is asked to try again.
    live.lastSubmitted = error === KIOSK_ERRORS.wrongPin ? pin : null;
    enter('');
  }

  function pressKey(key: PinKey) {
    if (!worker) return;
    const pinLength = workers.find(({ id }) => id === worker.id)?.pinLength;
    const next = entryAfter(live.entry, key, pinLength);
    if (isErasing(key)) live.lastSubmitted = null;
    if (next === live.entry) return;
    enter(next);
    if (isErasing(key) || !isSubmittable(next, pinLength)) return;
    live.submission = timers.setTimeout(() => void submit(worker.id, next), PAUSE_MS);
  }

  function readCard() {
    if (!live.isProcessing) void authenticate(() => kioskService.authenticateWithNfc(), KIOSK_ERRORS.cardRead);
  }

  /** The kiosk knows whether he is at work: it records the other. */
  function confirm({ id, name }: ChosenWorker) {
    if (live.isProcessing) return;
    void authenticate(() => kioskService.processCheckInOut(id, name, mode), KIOSK_ERRORS.authentication);
  }

  /** Whoever was taken for gone, or for come to the kiosk's new site, reads that he is. */
  function deny() {
    if (result?.success) setResult({ ...result, question: undefined });
    else stay();
  }

  /** He says nothing, or that nothing has changed. */
  function stay() {
    setResult(null);
    choose(null);
  }

  function switchMode(next: KioskAuthMethod) {
    void kioskService.stopReading();
    choose(null);
    setMode(next);
  }

  return {
    mode,
    worker,
    entry,
    isProcessing,
    result,
    isAskedToSignOut,
    choose,
    leave,
    pressKey,
    readCard,
    confirm,
    deny,
    switchMode,
    closeQuestion,
  };
}
