/*
 * Gathers everything the field list screen shows into one object: the phone's copy of the
 * subjects, the review queue, stopped and waiting entries, leftover notes, and the worker's filter
 * and search. The subjects are the base, since visible rows, the attention count, task ids and
 * entry descriptions are all computed from them. The side reads are tied to screen focus.
 */
import { useEffect, useMemo, useState } from 'react';
import { useFieldCopy } from '@/hooks/fieldWork/useFieldCopy';
import { retryThen, useFieldStoreRead } from '@/hooks/fieldWork/useFieldStoreRead';
import { usePendingTaskTransitions } from '@/hooks/fieldWork/usePendingTaskTransitions';
import { useStoppedEntries } from '@/hooks/fieldWork/useStoppedEntries';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useRead } from '@/hooks/useRead';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { useMobileCopy } from '@/i18n';
import { fieldSubjectNeedsAction } from '@/services/fieldWork/fieldSubjects';
import { readLeftNotes } from '@/services/fieldWork/tasks/leftNotes';
import { readSiteReviewQueue } from '@/services/fieldWork/tasks/reviewQueue';
import { listMobileAgentRelease1FieldSubjects } from '@/services/mobileAgent/bridge';
import { describeEntry, type Entry, listWaitingProblems } from '@/services/refusals';
import { type FieldFilter, MOST_SUBJECTS, visibleRows } from './listRules';

/**
 * One shared array keeps `list` identical between renders while there is no answer; a fresh `[]`
 * each time would make both `useMemo` calls below recompute.
 */
const NONE: never[] = [];

/**
 * `listRules` imports this type back while this module imports its functions; being type-only,
 * that import vanishes at run time and leaves no cycle.
 */
export type FieldList = ReturnType<typeof useFieldList>;

export function useFieldList() {
  const { key: ownerKey, session } = useWorkerSession();
  const { locale } = useMobileCopy();
  const isFocused = useIsScreenFocused();
  // `copy` here is the read of the phone's saved subjects, not the translator of the same name in
  // the components. The remaining fields are spread into the result.
  const { copy, ...phone } = useFieldCopy(() => listMobileAgentRelease1FieldSubjects({ limit: MOST_SUBJECTS }));

  const review = useRead(ownerKey, () => readSiteReviewQueue(session), {
    isPaused: !isFocused,
    again: phone.isOnline,
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever kept it from being read may be over then
  useEffect(() => {
    // A queue that was read without error is left alone; only a failed read is tried again when
    // the sync state changes.
    if (review.error !== undefined) void review.refresh();
  }, [phone.sync]);
  const papers = useStoppedEntries(!isFocused);
  const problems = useFieldStoreRead(ownerKey, listWaitingProblems, !isFocused);
  const leftNotes = useFieldStoreRead(ownerKey, () => readLeftNotes(session), !isFocused);

  const [filter, setFilter] = useState<FieldFilter>('attention');
  const [search, setSearch] = useState('');
  const list = copy.answer ?? NONE;
  const described = (entry: Entry) => describeEntry(entry, list, locale);
  // Ids come from the full list, not the filtered rows, so changing the filter does not change
  // which tasks are followed.
  const taskIds = list.flatMap(({ subject }) => (subject.subjectType === 'task' ? [subject.subjectId] : []));
  // `phone` is spread first, so a later field of the same name would win. `attentionCount` uses
  // `list` too, which keeps the chip's number steady while the worker searches.
  return {
    ...phone,
    list,
    /** Until the phone's copy has been read. */
    isLoading: copy.state === 'loading',
    isUnreadable: copy.error !== undefined,
    hasSession: ownerKey !== null,
    review,
    pending: usePendingTaskTransitions(taskIds),
    rows: useMemo(() => visibleRows(list, filter, search), [list, filter, search]),
    attentionCount: useMemo(() => list.filter(fieldSubjectNeedsAction).length, [list]),
    stopped: papers.answer?.map(described),
    waitingProblems: problems.answer?.map(described),
    leftNotes: leftNotes.answer,
    retryStopped: retryThen(papers.refresh),
    filter,
    setFilter,
    search,
    setSearch,
    showAll(): void {
      // The search must go as well, because it still narrows the rows under `all`.
      setSearch('');
      setFilter('all');
    },
  };
}
