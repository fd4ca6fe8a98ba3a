import { useEffect, useMemo, useRef, useState } from 'react';
import { network } from '#platform/network';
import { onFieldStoreChange, useFieldStoreRead } from '@/hooks/fieldWork/useFieldStoreRead';
import { usePendingTaskTransitions } from '@/hooks/fieldWork/usePendingTaskTransitions';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { useRead } from '@/hooks/useRead';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { useMobileCopy } from '@/i18n';
import { fieldSubjectNeedsAction, fieldSubjectSyncState } from '@/services/fieldWork/fieldSubjects';
import { readLeftNotes } from '@/services/fieldWork/tasks/leftNotes';
import { readSiteReviewQueue } from '@/services/fieldWork/tasks/reviewQueue';
import { saysOffline } from '@/services/foundation/phoneOnline';
import {
  handleMobileAgentRelease1Wake,
  listMobileAgentRelease1FieldSubjects,
  retryMobileAgentRelease1FieldAction,
} from '@/services/mobileAgent/bridge';
import { canCorrect, entryLine, listStoppedEntries } from '@/services/refusals';
import { type FieldFilter, type FieldListState, MOST_SUBJECTS, visibleRows } from './listRules';

const UNREAD: FieldListState = {
  ownerKey: null,
  list: [],
  isLoading: true,
  isBusy: false,
  isRefreshing: false,
  sync: 'unknown',
  error: null,
};

/** One stay of one worker on the screen. After its end nothing that it began is shown. */
function beginVisit(show: (change: Partial<FieldListState>) => void) {
  let isOver = false;
  let isRunning = false;
  let reads = 0;
  const tell = (change: Partial<FieldListState>) => !isOver && show(change);

  async function readPhone(): Promise<void> {
    const turn = ++reads;
    const list = await listMobileAgentRelease1FieldSubjects({ limit: MOST_SUBJECTS });
    if (turn === reads) tell({ list, isLoading: false });
  }

  async function load(isRefreshing: boolean): Promise<void> {
    if (isRunning) return;
    isRunning = true;
    tell({ isRefreshing, isBusy: true, error: null });
    try {
      await readPhone();
      if (isOver) return;
      const sync = fieldSubjectSyncState(await handleMobileAgentRelease1Wake());
      const error = sync === 'error' ? 'Serverul nu a răspuns. Copia salvată pe telefon rămâne disponibilă.' : null;
      tell({ sync, error });
      await readPhone();
    } catch {
      tell({ sync: 'error', error: 'Nu am putut deschide lista. Încearcă din nou.' });
    } finally {
      isRunning = false;
      tell({ isLoading: false, isRefreshing: false, isBusy: false });
    }
  }

  void load(false);
  const stops = [
    network.subscribe((state) => !saysOffline(state) && load(false)),
    // Or a card would lose its line "saved on the phone" and keep the status of before.
    onFieldStoreChange(() => readPhone().catch(() => undefined)),
  ];
  return {
    load,
    end() {
      isOver = true;
      for (const stop of stops) stop();
    },
  };
}

export type FieldList = ReturnType<typeof useFieldList>;

export function useFieldList() {
  const { key: ownerKey, session } = useWorkerSession();
  const { locale } = useMobileCopy();
  const isFocused = useIsScreenFocused();
  const [held, setHeld] = useState(UNREAD);
  const state = held.ownerKey === ownerKey ? held : UNREAD;

  const visit = useRef<ReturnType<typeof beginVisit> | null>(null);
  useEffect(() => {
    if (!isFocused || ownerKey === null) return;
    setHeld({ ...UNREAD, ownerKey });
    const begun = beginVisit((change) => setHeld((last) => ({ ...last, ...change })));
    visit.current = begun;
    return begun.end;
  }, [isFocused, ownerKey]);

  const review = useRead(ownerKey, () => readSiteReviewQueue(session), { isPaused: !isFocused });
  const papers = useFieldStoreRead(ownerKey, listStoppedEntries, !isFocused);
  const leftNotes = useFieldStoreRead(ownerKey, () => readLeftNotes(session), !isFocused);

  const [filter, setFilter] = useState<FieldFilter>('attention');
  const [search, setSearch] = useState('');
  const { list } = state;
  const taskIds = list.flatMap(({ subject }) => (subject.subjectType === 'task' ? [subject.subjectId] : []));
  return {
    ...state,
    hasSession: ownerKey !== null,
    isOnline: usePhoneIsOnline(),
    review,
    pending: usePendingTaskTransitions(taskIds),
    rows: useMemo(() => visibleRows(list, filter, search), [list, filter, search]),
    attentionCount: useMemo(() => list.filter(fieldSubjectNeedsAction).length, [list]),
    stopped: papers.answer?.map((paper) => ({
      ...paper,
      line: entryLine(paper, list, locale),
      canCorrect: canCorrect(paper, list),
    })),
    leftNotes: leftNotes.answer,
    retryStopped: (operationId: string) => retryMobileAgentRelease1FieldAction(operationId).then(papers.refresh),
    filter,
    setFilter,
    search,
    setSearch,
    refresh: () => void visit.current?.load(true),
    showAll(): void {
      setSearch('');
      setFilter('all');
    },
  };
}
