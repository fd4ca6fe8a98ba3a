/*
 * Opens the journal draft of one company and worker, with a new editor whenever either id changes.
 */
import { useMemo } from 'react';
import { useOpenDraft } from '@/hooks/useOpenDraft';
import { JournalDraftEditor } from '@/services/fieldWork/workerDailyLogs/journalDraftEditor';

export const useJournalDraft = (companyId: string | null, workerId: string | null) =>
  useOpenDraft(useMemo(() => new JournalDraftEditor({ companyId, workerId }), [companyId, workerId]));
