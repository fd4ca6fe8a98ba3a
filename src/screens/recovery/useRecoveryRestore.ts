import { useCallback, useEffect, useRef, useState } from 'react';
import { appState } from '#platform/appState';
import { useNewestTurn } from '@/hooks/useNewestTurn';
import { demand, type RestoreCandidate, type RestoreReceipt } from '@/services/recovery/formats';
import type { RestoreCandidatesPage } from '@/services/recovery/restoreClient';
import { attendanceRestoreService } from '@/services/restore/client';
import {
  attendanceRestoreForeground,
  type RestoreForegroundStage,
  type RestoreMode,
  type RestoreSnapshot,
} from '@/services/restore/runner';
import {
  deriveRestoreRequestView,
  type RestoreFailureView,
  restoreProgressView,
  restoreRequestFailure,
} from './restoreViews';

interface Content {
  snapshot: RestoreSnapshot;
  /** The copies are listed, from this cursor on; the newest stand on the page without one. */
  browsing: boolean;
  cursor: string | null;
  page: RestoreCandidatesPage | null;
}

type Task = (isCurrent: () => boolean) => Promise<Content>;

type Question = 'transfer' | 'cancel' | 'leave';

const NOTHING_SHOWN = {
  failure: null as RestoreFailureView | null,
  /** After a failure: nothing can be recorded meanwhile. */
  isHeld: false,
  event: null as RestoreForegroundStage | null,
  selected: null as RestoreCandidate | null,
  /** The question that the worker has to answer before attendance moves, or the request ends. */
  asking: null as Question | null,
};

const notBrowsing = (snapshot: RestoreSnapshot): Content => ({ snapshot, browsing: false, cursor: null, page: null });

const NO_REQUEST: RestoreSnapshot = { draft: null, receipt: null, capturePaused: false };

async function inspect(): Promise<Content> {
  const snapshot = await attendanceRestoreForeground.inspect();
  return snapshot.draft || snapshot.heldFor ? notBrowsing(snapshot) : browse(snapshot, null);
}

async function browse(snapshot: RestoreSnapshot, cursor: string | null): Promise<Content> {
  demand(!(await attendanceRestoreForeground.isTaken()), 'recovery_restore_target_not_empty');
  return { snapshot, browsing: true, cursor, page: await attendanceRestoreService.list(cursor) };
}

/** The server has answered: what this phone keeps of the request must be the same one. */
async function accept(receipt: RestoreReceipt): Promise<Content> {
  const snapshot = await attendanceRestoreForeground.inspect();
  demand(snapshot.draft?.requestId === receipt.requestId, 'recovery_restore_local_changed');
  return notBrowsing({ ...snapshot, receipt });
}

export type RecoveryRestore = ReturnType<typeof useRecoveryRestore>;

/** One worker's restore while he looks at it. Nothing is read by a timer, and nothing goes on once he looks away. */
export function useRecoveryRestore(active: boolean) {
  const [content, setContent] = useState<Content | null>(null);
  const [shown, setShown] = useState(NOTHING_SHOWN);
  const [isLoading, setLoading] = useState(true);
  const beginRequest = useNewestTurn();
  const isInFlight = useRef(false);
  const isForeground = useRef(false);

  const ask = useCallback(
    async (task: Task) => {
      if (isInFlight.current || !isForeground.current) return;
      isInFlight.current = true;
      const isCurrent = beginRequest();
      setLoading(true);
      setShown(NOTHING_SHOWN);
      try {
        const answer = await task(isCurrent);
        if (isCurrent()) setContent(answer);
      } catch (error) {
        const isHeld = await attendanceRestoreForeground.isHeld().catch(() => false);
        if (isCurrent()) setShown({ ...NOTHING_SHOWN, failure: restoreRequestFailure(error), isHeld });
      }
      if (!isCurrent()) return;
      isInFlight.current = false;
      setLoading(false);
    },
    [beginRequest],
  );

  useEffect(() => {
    if (!active) return;
    isForeground.current = appState.current() === 'active';
    void ask(inspect);
    const unsubscribe = appState.subscribe((state) => {
      isForeground.current = state === 'active';
      if (isForeground.current) void ask(inspect);
    });
    return () => {
      unsubscribe();
      // A request under way answers nobody any more, and stops at its next step.
      beginRequest();
      isInFlight.current = false;
    };
  }, [active, ask, beginRequest]);

  const snapshot = content?.snapshot;
  const receipt = snapshot?.receipt;
  const { failure } = shown;
  const activation = snapshot?.activation;
  const event = shown.event ?? (activation ? { stage: 'complete' as const, receipt: activation } : null);
  const change = (part: Partial<typeof NOTHING_SHOWN>) => setShown((before) => ({ ...before, ...part }));

  return {
    ...shown,
    event,
    content,
    isDisabled: isLoading || !(content || failure),
    request: content && deriveRestoreRequestView(content.browsing ? NO_REQUEST : content.snapshot),
    progress: event && !failure ? restoreProgressView(event, Boolean(snapshot?.draft?.transfer)) : null,

    select(selected: RestoreCandidate | null) {
      if (!isInFlight.current) change({ selected });
    },
    confirmFirst: (asking: Question | null) => change({ asking }),

    inspect: () => void ask(inspect),
    browse: (cursor: string | null) => snapshot && void ask(() => browse(snapshot, cursor)),
    requestCopy: (candidate: RestoreCandidate) =>
      void ask(async () => accept(await attendanceRestoreService.request(candidate))),
    resend: () => void ask(async () => accept(await attendanceRestoreService.resume())),
    cancel: () =>
      receipt &&
      void ask(async (isCurrent) => {
        const isWatched = () => isCurrent() && isForeground.current;
        return accept(await attendanceRestoreForeground.cancel(receipt, isWatched));
      }),
    leave: () =>
      void ask(async (isCurrent) => {
        await attendanceRestoreForeground.freePhone(() => isCurrent() && isForeground.current);
        // To be read at once: without a connection, the question what comes next takes its time and stays open.
        const free = notBrowsing({ ...(snapshot ?? NO_REQUEST), capturePaused: false, heldFor: undefined });
        if (isCurrent()) setContent(free);
        return inspect().catch(() => free);
      }),
    run: (mode: RestoreMode) =>
      snapshot &&
      receipt &&
      void ask(async (isCurrent) => {
        const last = await attendanceRestoreForeground.run(receipt, mode, {
          isForeground: () => isCurrent() && isForeground.current,
          onProgress: (stage) => {
            if (isCurrent()) change({ event: stage });
          },
        });
        demand(isCurrent(), 'recovery_restore_paused');
        // What is complete stays so, whatever becomes of another question to the server.
        return notBrowsing(last.stage === 'complete' ? snapshot : await attendanceRestoreForeground.inspect());
      }),
  };
}
