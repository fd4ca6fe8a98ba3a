import { useEffect, useMemo } from 'react';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useOpenDraft } from '@/hooks/useOpenDraft';
import type { DraftState } from '@/services/foundation/drafts/openDraft';
import { MaterialDraftEditor } from '@/services/materials/drafts/draftEditor';
import type { MaterialDraft, MaterialDraftService } from '@/services/materials/drafts/draftService';
import { type MaterialRequestDraft, materialRequestDraftService } from '@/services/materials/drafts/requestDraft';
import { type MaterialUseDraft, materialUseDraftService } from '@/services/materials/drafts/usageDraft';

export type OpenMaterialDraft<Draft extends MaterialDraft> = DraftState<Draft> & {
  editor: MaterialDraftEditor<Draft>;
};

function useMaterialDraft<Draft extends MaterialDraft>(
  service: MaterialDraftService<Draft>,
  companyId: string | null,
  workerId: string | null,
): OpenMaterialDraft<Draft> {
  const editor = useMemo(
    () => new MaterialDraftEditor(service, { companyId, workerId }),
    [service, companyId, workerId],
  );
  const draft = useOpenDraft<Draft, MaterialDraftEditor<Draft>>(editor);
  const isFocused = useIsScreenFocused();
  useEffect(() => {
    if (isFocused) editor.catchUp();
  }, [editor, isFocused]);
  return draft;
}

export const useMaterialRequestDraft = (companyId: string | null, workerId: string | null) =>
  useMaterialDraft<MaterialRequestDraft>(materialRequestDraftService, companyId, workerId);

export const useMaterialUseDraft = (companyId: string | null, workerId: string | null) =>
  useMaterialDraft<MaterialUseDraft>(materialUseDraftService, companyId, workerId);
