import { type Href, router, usePathname } from 'expo-router';
import { useEffect } from 'react';
import { backKey } from '#platform/backKey';
import { forgetClosedForm, formOnTop, hasOpenedScreen, reopenClosedForm } from '@/components/openScreen';
import { useIsKioskOpen } from '@/hooks/kiosk/useIsKioskOpen';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { cameraWatch } from '@/services/foundation/captures';
import { EnteredDraft } from '@/services/foundation/drafts/enteredDraft';
import { isCompleteOwner, type SessionOwner, useAuthStore } from '@/store/authStore';
import { CapturedSession, captureSession, workerPrivateSessionKey } from '@/store/signedIn';
import { isWaitOver, startWait, type Wait } from '@/utils/time';

/** The page; behind the open camera also how long he is led back to it. */
type LeftForm = string | { page: string; life: Wait };

const LIFE_BEHIND_CAMERA_MS = 30 * 60_000;

function draftOf(owner: SessionOwner) {
  if (!isCompleteOwner(owner)) return EnteredDraft.of<LeftForm>(null);
  const { companyId, workerId } = owner;
  return EnteredDraft.of<LeftForm>({ companyId, workerId, form: 'left_form', subject: '' });
}

function pageOf(left: LeftForm): string | null {
  if (typeof left === 'string') return left;
  return isWaitOver(left.life) || hasOpenedScreen() ? null : left.page;
}

/**
 * A notice or an ended session closes the page on which a worker was writing. What he wrote is kept, and the page comes
 * back with it: by the phone's Back key from the tab that took its place, or as soon as he has signed in again. Where
 * Android ends the application behind its camera, only that page takes up the photo: he is led back there, too.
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
      const page = pageOf(value);
      if (page) router.push(page as Href);
    });
    return cameraWatch.add((isOpen, otherwise) => {
      const page = isOpen && (formOnTop() ?? otherwise);
      left.set(page ? { page, life: startWait(LIFE_BEHIND_CAMERA_MS) } : undefined);
    });
  }, [key]);
}
