/*
 * Decides which single note describes the state of the draft and which tasks the form offers.
 */
import { draftTrouble } from '@/components/draftWords';
import { type SiteTaskChoices, TASK_CHOICES_SHOWN } from '@/hooks/fieldWork/useSiteTaskChoices';
import type { FieldIssueDraftScope } from '@/services/fieldWork/issues/draft';
import type { FieldIssueDraftState } from '@/services/fieldWork/issues/draftEditor';

export type ReportEntry = Pick<FieldIssueDraftScope, 'entryProjectId' | 'entryCategory'>;

/**
 * The first match wins: trouble with the draft, then a submission already prepared, then whether
 * anything has been written. The value is split off because draftTrouble is given only the rest of
 * the state.
 */
export function draftNote({ value, ...draft }: FieldIssueDraftState, hasContent: boolean): string {
  const trouble = draftTrouble(draft);
  if (trouble) return trouble;
  if (value?.submission) return 'Raportul pregătit se reîncearcă folosind aceleași date.';
  return hasContent ? 'Ciornă salvată pe telefon · netrimisă' : 'Textul netrimis se păstrează pe acest telefon.';
}

/** The first few, and after them the one that the draft names. */
export const offeredTasks = ({ tasks }: SiteTaskChoices, relatedTaskId: string | null) =>
  tasks.filter(({ id }, at) => at < TASK_CHOICES_SHOWN || id === relatedTaskId);
