import { type Href, router, usePathname } from 'expo-router';
import { useEffect } from 'react';
import { backKey } from '#platform/backKey';
import { forgetClosedForm, formOnTop, reopenClosedForm } from '@/components/openScreen';
import { useIsKioskOpen } from '@/hooks/kiosk/useIsKioskOpen';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { EnteredDraft } from '@/services/foundation/drafts/enteredDraft';
import { isCompleteOwner, type SessionOwner, useAuthStore } from '@/store/authStore';
import { CapturedSession, captureSession, workerPrivateSessionKey } from '@/store/signedIn';

function draftOf(owner: SessionOwner) {
  if (!isCompleteOwner(owner)) return EnteredDraft.of<string>(null);
  const { companyId, workerId } = owner;
  return EnteredDraft.of<string>({ companyId, workerId, form: 'left_form', subject: '' });
}

/**
 * A notice or an ended session closes the page on which a worker was writing. What he wrote is kept, and the page comes
 * back with it: by the phone's Back key from the tab that took its place, or as soon as he has signed in again.
 */
export function useLeftForm(): void {
  const isFocused = useIsScreenFocused();
  useEffect(() => {
    if (!isFocused) return;
    return backKey.subscribe(reopenClosedForm);
  }, [isFocused]);
  const path = usePathname();
  useEffect(() => () => forgetClosedForm(path), [path]);

  const isHerself = useIsKioskOpen() === false;
  useEffect(() => {
    if (!isHerself) return;
    return useAuthStore.subscribe((state, previous) => {
      const hasEnded = workerPrivateSessionKey(previous) !== null && (state.needsReLogin || !state.isAuthenticated);
      const page = hasEnded && formOnTop();
      if (page) draftOf(new CapturedSession(previous)).set(page);
    });
  }, [isHerself]);
  const key = useAuthStore(workerPrivateSessionKey);
  useEffect(() => {
    if (!key) return;
    const left = draftOf(captureSession());
    void left.load().then(() => {
      const { value } = left.store.getState();
      if (!value) return;
      left.set(undefined);
      router.push(value as Href);
    });
  }, [key]);
}
