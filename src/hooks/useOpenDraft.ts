import { useEffect } from 'react';
import { useStore } from 'zustand';
import { appState } from '#platform/appState';
import type { DraftState, OpenDraft } from '@/services/foundation/drafts/openDraft';

/** For an editor that is made anew for each worker: nothing of one worker's draft can then reach another. */
export function useOpenDraft<Draft extends object, Editor>(
  editor: Editor & Pick<OpenDraft<never, Draft>, 'store' | 'load' | 'keep' | 'close'>,
): DraftState<Draft> & { editor: Editor } {
  useEffect(() => {
    void editor.load();
    const stop = appState.subscribe((state) => {
      if (state !== 'active') void editor.keep();
    });
    return () => {
      stop();
      editor.close();
    };
  }, [editor]);
  return { ...useStore(editor.store), editor };
}
