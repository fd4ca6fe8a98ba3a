/*
 * Opens a material draft for the signed-in worker and gives a form its state together with the
 * editor that changes it. One generic hook does the work, and the exported ones only choose the
 * draft service.
 */
import { useEffect, useMemo } from 'react';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useOpenDraft } from '@/hooks/useOpenDraft';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import type { Meant } from '@/services/foundation/drafts/meant';
import type { DraftState } from '@/services/foundation/drafts/openDraft';
import { MaterialDraftEditor } from '@/services/materials/drafts/draftEditor';
import type { MaterialDraft, MaterialDraftService } from '@/services/materials/drafts/draftService';
import { type MaterialRequestDraft, materialRequestDraftService } from '@/services/materials/drafts/requestDraft';
import { materialUseDraftService } from '@/services/materials/drafts/usageDraft';

export type OpenMaterialDraft<Draft extends MaterialDraft> = DraftState<Draft> & {
  meant: Meant | undefined;
  editor: MaterialDraftEditor<Draft>;
};

function useMaterialDraft<Draft extends MaterialDraft>(service: MaterialDraftService<Draft>): OpenMaterialDraft<Draft> {
  const { session } = useWorkerSession();
  // The editor lives as long as the service and the session object stay the same. Made on each
  // render, it would run the effect below every time.
  const editor = useMemo(() => new MaterialDraftEditor(service, session), [service, session]);
  const draft = useOpenDraft<Draft, MaterialDraftEditor<Draft>>(editor);
  const isFocused = useIsScreenFocused();
  useEffect(() => {
    // Runs on the first focused render, at each return to the screen, and when the editor is
    // replaced while the screen is in front.
    if (isFocused) editor.catchUp();
  }, [editor, isFocused]);
  return draft;
}

export const useMaterialRequestDraft = () => useMaterialDraft<MaterialRequestDraft>(materialRequestDraftService);

export const useMaterialUseDraft = () => useMaterialDraft<MaterialDraft>(materialUseDraftService);
