import type { FieldSubjectSnapshot, FieldSubjectType } from '@/database/mobileAgentV1';
import {
  fieldSubjectNeedsAction,
  fieldSubjectStatusLabel,
  fieldSubjectSummary,
  type fieldSubjectSyncState,
  fieldSubjectTitle,
} from '@/services/fieldWork/fieldSubjects';
import { type ReadState, readStateOf } from '@/services/foundation/readState';
import { matchesWorkerSearch } from '@/utils/workerSearch';

export type FieldFilter = 'attention' | 'all' | FieldSubjectType;

export const MOST_SUBJECTS = 500;

export interface FieldListState {
  ownerKey: string | null;
  list: FieldSubjectSnapshot[];
  /** Until the phone's copy has been read. */
  isLoading: boolean;
  /** Until the server has been asked too. */
  isBusy: boolean;
  isRefreshing: boolean;
  sync: ReturnType<typeof fieldSubjectSyncState>;
  error: string | null;
}

export function visibleRows(list: FieldSubjectSnapshot[], filter: FieldFilter, search: string) {
  const passes = (row: FieldSubjectSnapshot) =>
    filter === 'attention' ? fieldSubjectNeedsAction(row) : filter === 'all' || row.subject.subjectType === filter;
  return list.filter(
    (row) =>
      passes(row) &&
      matchesWorkerSearch(search, [fieldSubjectTitle(row), fieldSubjectSummary(row), fieldSubjectStatusLabel(row)]),
  );
}

export function listSubtitle({ isLoading, error, sync }: FieldListState, isOnline: boolean): string {
  if (isLoading) return 'Pregătim lista ta…';
  if (error) return 'Lista nu este încă disponibilă';
  if (!isOnline) return 'Copie offline de pe telefon';
  return sync === 'complete' ? 'Ce ai de făcut și răspunsurile echipei tale.' : 'Vezi copia salvată pe telefon.';
}

export function syncBanner({ sync, isLoading, error }: FieldListState): string | null {
  if (sync === 'partial') return 'Lista este parțială. Mai sunt date pe server; le poți încărca pe rând.';
  if (sync === 'disabled') return 'Sincronizarea este oprită momentan. Vezi doar copia salvată pe telefon.';
  if (sync !== 'unknown' || isLoading || error) return null;
  return 'Nu avem încă o confirmare completă de la server. Vezi copia salvată pe telefon.';
}

/** An empty list is called free only when the server has confirmed all of it. */
export function listState({ list, sync, isBusy, error }: FieldListState): ReadState {
  const answer = list.length > 0 || sync === 'complete' ? list : undefined;
  return readStateOf({ answer, error: error ?? undefined }, isBusy);
}

export function emptyState(screen: FieldListState) {
  const state = listState(screen);
  if (state === 'ready') {
    const action = { label: 'Vezi toate activitățile', does: 'showAll' } as const;
    return { title: 'Nimic în această selecție', body: 'Schimbă filtrul sau caută alt cuvânt.', action };
  }
  if (state === 'empty') {
    return {
      title: 'Lista ta este liberă',
      body: 'Lucrările primite și răspunsurile la cererile tale vor apărea aici.',
    };
  }
  return {
    title: 'Lista nu este încă disponibilă',
    body: 'Nu putem confirma încă lista serverului. Încearcă actualizarea când ai internet.',
    action: screen.isBusy ? undefined : ({ label: 'Încearcă din nou', does: 'refresh' } as const),
  };
}
