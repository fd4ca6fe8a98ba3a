import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { FieldIssueDraftScope } from '@/services/fieldWork/issues/draft';
import { DraftEditor } from '@/services/fieldWork/issues/draftEditor';

export function useFieldIssueDraft(
  companyId: string | null,
  workerId: string | null,
  entryProjectId: string | null,
  entryCategory: FieldIssueDraftScope['entryCategory'],
) {
  const editor = useMemo(
    () => new DraftEditor(companyId && workerId ? { companyId, workerId, entryProjectId, entryCategory } : null),
    [companyId, workerId, entryProjectId, entryCategory],
  );
  useEffect(() => {
    void editor.load();
    return editor.close;
  }, [editor]);
  const { update, flush, prepareSubmission, clearAfterQueue, discard, retry } = editor;
  const state = useSyncExternalStore(editor.subscribe, editor.current, editor.current);
  return { ...state, update, flush, prepareSubmission, clearAfterQueue, discard, retry };
}
