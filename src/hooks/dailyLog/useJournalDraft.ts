import { useEffect, useMemo } from 'react';
import { useStore } from 'zustand';
import { appState } from '#platform/appState';
import { JournalDraftEditor, type JournalDraftState } from '@/services/fieldWork/workerDailyLogs/journalDraftEditor';

/** Another worker gets another editor, so nothing of the first one's draft can reach him. */
export function useJournalDraft(
  companyId: string | null,
  workerId: string | null,
): JournalDraftState & { editor: JournalDraftEditor } {
  const editor = useMemo(() => new JournalDraftEditor({ companyId, workerId }), [companyId, workerId]);
  useEffect(() => {
    void editor.open();
    // Android may end the application at any time from here on.
    const stop = appState.subscribe((state) => {
      if (state !== 'active' && editor.store.getState().value) editor.flush().catch(() => undefined);
    });
    return () => {
      stop();
      editor.close();
    };
  }, [editor]);
  return { ...useStore(editor.store), editor };
}
