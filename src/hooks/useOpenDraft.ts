/*
 * Ties a draft editor to the life of a component: the draft is loaded on mount, kept when the app
 * stops being active, and closed on unmount after both subscriptions have stopped. The effect
 * depends on the editor alone, so callers must pass the same one from render to render, or the
 * draft is closed and loaded anew.
 */
import { useEffect } from 'react';
import { useStore } from 'zustand';
import { appState } from '#platform/appState';
import type { Meant } from '@/services/foundation/drafts/meant';
import type { DraftState, OpenDraft } from '@/services/foundation/drafts/openDraft';

/** For an editor that is made anew for each worker: nothing of one worker's draft can then reach another. */
export function useOpenDraft<Draft extends object, Editor>(
  editor: Editor & Pick<OpenDraft<never, Draft>, 'store' | 'value' | 'load' | 'keep' | 'close' | 'watch' | 'meantOf'>,
): DraftState<Draft> & { meant: Meant | undefined; editor: Editor } {
  useEffect(() => {
    void editor.load();
    const stops = [appState.subscribe((state) => void (state !== 'active' && editor.keep())), editor.watch()];
    return () => {
      for (const stop of stops) stop();
      editor.close();
    };
  }, [editor]);
  const { status, error } = useStore(editor.store);
  // Read from the editor itself; the subscription to its store is what brings the render in which
  // it is read again.
  const { value } = editor;
  return { value, status, error, meant: value ? editor.meantOf(value) : undefined, editor };
}
