import { useEffect, useMemo } from 'react';
import { useStore } from 'zustand';
import { LeaveDraftEditor, type LeaveDraftState } from '@/services/submissions/leaveDraftEditor';

/** Another worker gets another editor, so nothing of the first one's draft can reach him. */
export function useLeaveDraft(
  companyId: string | null,
  workerId: string | null,
): LeaveDraftState & { editor: LeaveDraftEditor } {
  const editor = useMemo(() => new LeaveDraftEditor({ companyId, workerId }), [companyId, workerId]);
  useEffect(() => void editor.load(), [editor]);
  return { ...useStore(editor.store), editor };
}
