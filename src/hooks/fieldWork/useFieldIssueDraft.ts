/*
 * Opens the draft of a field issue, with a new editor whenever the company, worker, entry project
 * or category changes.
 */
import { useMemo } from 'react';
import { useOpenDraft } from '@/hooks/useOpenDraft';
import type { FieldIssueDraftScope } from '@/services/fieldWork/issues/draft';
import { DraftEditor } from '@/services/fieldWork/issues/draftEditor';

export function useFieldIssueDraft(
  companyId: string | null,
  workerId: string | null,
  entryProjectId: string | null,
  entryCategory: FieldIssueDraftScope['entryCategory'],
) {
  // Without a company or worker the editor has no scope; a missing entry project is passed on as
  // null.
  const editor = useMemo(
    () => new DraftEditor(companyId && workerId ? { companyId, workerId, entryProjectId, entryCategory } : null),
    [companyId, workerId, entryProjectId, entryCategory],
  );
  return useOpenDraft(editor);
}
