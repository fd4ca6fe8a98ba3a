import { useNavigation, usePreventRemove } from 'expo-router/react-navigation';
import { useEffect, useRef, useState } from 'react';
import { Keyboard } from 'react-native';
import { goBack } from '@/components/goBack';
import type { useFieldIssueDraft } from '@/hooks/fieldWork/useFieldIssueDraft';
import type { useOneAtATime } from '@/hooks/useOneAtATime';

interface LeaveGuard {
  draft: ReturnType<typeof useFieldIssueDraft>;
  saving: ReturnType<typeof useOneAtATime>;
}

/** No way out of the form loses a word: each waits until the draft is written. Answers what the back button does. */
export function useLeaveGuard({ draft, saving }: LeaveGuard): () => void {
  const navigation = useNavigation();
  const isLeaving = useRef(false);
  const [pendingLeave, setPendingLeave] = useState<{ go(): void } | null>(null);
  // Without a draft there is no text to lose, and nothing whose writing could end the wait.
  const mustStay = saving.isBusy || (draft.value !== null && (draft.status === 'saving' || draft.error === 'write'));

  async function leaveBy(go: () => void): Promise<void> {
    if (saving.isRunning.current || isLeaving.current) return;
    isLeaving.current = true;
    try {
      if (draft.value) await draft.editor.flush();
      setPendingLeave({ go });
    } catch {
      // The note above the form tells of it.
    } finally {
      isLeaving.current = false;
    }
  }

  function back(): void {
    if (Keyboard.isVisible()) Keyboard.dismiss();
    else void leaveBy(goBack);
  }

  usePreventRemove(mustStay, ({ data }) => void leaveBy(() => navigation.dispatch(data.action)));

  useEffect(() => {
    if (!pendingLeave || mustStay) return;
    setPendingLeave(null);
    pendingLeave.go();
  }, [pendingLeave, mustStay]);
  return back;
}
