import { useEffect, useMemo } from 'react';
import { useStore } from 'zustand';
import { appState } from '#platform/appState';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { MaterialDraftEditor, type MaterialDraftState } from '@/services/materials/drafts/draftEditor';
import type { MaterialDraft, MaterialDraftService } from '@/services/materials/drafts/draftService';
import { type MaterialRequestDraft, materialRequestDraftService } from '@/services/materials/drafts/requestDraft';
import { type MaterialUseDraft, materialUseDraftService } from '@/services/materials/drafts/usageDraft';

export type OpenMaterialDraft<Draft extends MaterialDraft> = MaterialDraftState<Draft> & {
  editor: MaterialDraftEditor<Draft>;
};

/** Another worker gets another editor, so nothing of the first one's form can reach him. */
function useMaterialDraft<Draft extends MaterialDraft>(
  service: MaterialDraftService<Draft>,
  companyId: string | null,
  workerId: string | null,
): OpenMaterialDraft<Draft> {
  const editor = useMemo(
    () => new MaterialDraftEditor(service, { companyId, workerId }),
    [service, companyId, workerId],
  );
  useEffect(() => {
    void editor.open();
    const stop = appState.subscribe((state) => {
      if (state !== 'active') void editor.keep();
    });
    return () => {
      stop();
      editor.close();
    };
  }, [editor]);
  const isFocused = useIsScreenFocused();
  useEffect(() => {
    if (isFocused) editor.catchUp();
  }, [editor, isFocused]);
  return { ...useStore(editor.store), editor };
}

export const useMaterialRequestDraft = (companyId: string | null, workerId: string | null) =>
  useMaterialDraft<MaterialRequestDraft>(materialRequestDraftService, companyId, workerId);

export const useMaterialUseDraft = (companyId: string | null, workerId: string | null) =>
  useMaterialDraft<MaterialUseDraft>(materialUseDraftService, companyId, workerId);
