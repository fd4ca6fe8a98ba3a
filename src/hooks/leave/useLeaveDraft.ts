/*
 * Keeps one draft editor for each pair of company and worker, so a change of either starts a new
 * one. The layout effect opens it before the screen is painted.
 */
import { useLayoutEffect, useMemo } from 'react';
import { useOpenDraft } from '@/hooks/useOpenDraft';
import { useOpening } from '@/hooks/useOpening';
import { NOWHERE } from '@/services/foundation/drafts/meant';
import { LeaveDraftEditor } from '@/services/submissions/leaveDraftEditor';

export function useLeaveDraft(companyId: string | null, workerId: string | null) {
  const editor = useMemo(() => new LeaveDraftEditor({ companyId, workerId }), [companyId, workerId]);
  const { opening } = useOpening(NOWHERE);
  useLayoutEffect(() => editor.openFor(opening), [editor, opening]);
  return useOpenDraft(editor);
}
