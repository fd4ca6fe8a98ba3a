/*
 * Holds the decisions behind the field list as pure functions: which rows pass, and which error,
 * subtitle, banner or empty message fits the current state. They return untranslated Romanian
 * text, which the components run through `copy`. `errorText` is the shared base, as the subtitle
 * and the banner both consult it so as not to contradict a reported error.
 */
import type { FieldSubjectSnapshot, FieldSubjectType } from '@/database/mobileAgentV1';
import {
  fieldSubjectNeedsAction,
  fieldSubjectStatusLabel,
  fieldSubjectSummary,
  fieldSubjectTitle,
} from '@/services/fieldWork/fieldSubjects';
import { matchesWorkerSearch } from '@/utils/workerSearch';
import type { FieldList } from './useFieldList';

export type FieldFilter = 'attention' | 'all' | FieldSubjectType;

/**
 * Serves both as the limit of the local read and as the threshold for the note under the list.
 */
export const MOST_SUBJECTS = 500;

/**
 * A row must pass the filter and the search together. With `task` chosen, a `site` row is dropped
 * even if its title matches.
 */
export function visibleRows(list: FieldSubjectSnapshot[], filter: FieldFilter, search: string) {
  const passes = (row: FieldSubjectSnapshot) =>
    filter === 'attention' ? fieldSubjectNeedsAction(row) : filter === 'all' || row.subject.subjectType === filter;
  return list.filter(
    (row) =>
      passes(row) &&
      matchesWorkerSearch(search, [fieldSubjectTitle(row), fieldSubjectSummary(row), fieldSubjectStatusLabel(row)]),
  );
}

export function errorText({ isUnreadable, hasFailed }: FieldList): string | null {
  // Unreadable comes first because the other text promises a saved copy, which cannot be offered
  // when reading it failed.
  if (isUnreadable) return 'Nu am putut deschide lista. Încearcă din nou.';
  return hasFailed ? 'Serverul nu a răspuns. Copia salvată pe telefon rămâne disponibilă.' : null;
}

export function listSubtitle(screen: FieldList): string {
  if (screen.isLoading) return 'Pregătim lista ta…';
  if (errorText(screen)) return 'Lista nu este încă disponibilă';
  if (!screen.isOnline) return 'Copie offline de pe telefon';
  // Reached only when online, loaded and free of errors, so a complete sync seen offline is still
  // labelled as the phone's copy.
  const isTheirs = screen.sync === 'complete' || screen.isBeingConfirmed;
  return isTheirs ? 'Ce ai de făcut și răspunsurile echipei tale.' : 'Vezi copia salvată pe telefon.';
}

export function syncBanner(screen: FieldList): string | null {
  const { sync, isBeingConfirmed, isLoading } = screen;
  if (sync === 'partial') return 'Lista este parțială. Mai sunt date pe server; le poți încărca pe rând.';
  if (sync === 'disabled') return 'Sincronizarea este oprită momentan. Vezi doar copia salvată pe telefon.';
  // Lets the missing confirmation be mentioned only when nothing else explains it. `complete` also
  // ends here with no banner.
  if (sync !== 'unknown' || isBeingConfirmed || isLoading || errorText(screen)) return null;
  return 'Nu avem încă o confirmare completă de la server. Vezi copia salvată pe telefon.';
}

export function emptyState({ list, filter, search, state, isPartial, isBusy }: FieldList) {
  // Whether something else needs him, only the whole list can tell.
  const isUnknown = isPartial && filter === 'attention' && !search.trim();
  // Example: 20 rows of a partial list, none needing action, under `attention` with no search.
  // `isUnknown` is true, so this branch is skipped rather than claiming there is nothing, and the
  // last message offers a refresh unless `state` is `empty`. Typing a search word makes it apply
  // again.
  if (list.length > 0 && !isUnknown) {
    const action = { label: 'Vezi toate activitățile', does: 'showAll' } as const;
    return { title: 'Nimic în această selecție', body: 'Schimbă filtrul sau caută alt cuvânt.', action };
  }
  if (state === 'empty') {
    return {
      title: 'Lista ta este liberă',
      body: 'Lucrările primite și răspunsurile la cererile tale vor apărea aici.',
    };
  }
  // The retry is withheld while a refresh is already running.
  return {
    title: 'Lista nu este încă disponibilă',
    body: 'Nu putem confirma încă lista serverului. Încearcă actualizarea când ai internet.',
    action: isBusy ? undefined : ({ label: 'Încearcă din nou', does: 'refresh' } as const),
  };
}
