/*
 * Leads the withdrawal of the tracking consent from the question to its outcome. `ask` opens the
 * question and `withdraw` goes through `useOneAtATime`; success closes the question, while a
 * failure leaves it open for another try.
 */
import { useState } from 'react';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useAuthStore } from '@/store/authStore';

export type ConsentWithdrawal = ReturnType<typeof useConsentWithdrawal>;

/** On a full phone it counts all the same, and the server is told. Rejects where it does not count. */
export async function withdrawConsent(): Promise<void> {
  try {
    await useAuthStore.getState().clearTrackingConsent();
  } catch (error) {
    // The error is passed on only while the store still calls the consent accepted. Once that flag
    // has gone, the withdrawal has counted.
    if (useAuthStore.getState().trackingConsentAccepted === true) throw error;
  }
}

export function useConsentWithdrawal() {
  const isKnown = useAuthStore((session) => session.hasTrackingConsent !== null);
  const isGranted = useAuthStore((session) => session.trackingConsentAccepted === true) && isKnown;
  const [isAsking, setAsking] = useState(false);
  const { isBusy, isRunning, run } = useOneAtATime();
  const [outcome, setOutcome] = useState<'success' | 'error' | null>(null);

  async function withdraw(): Promise<void> {
    setOutcome(null);
    const hasFailed = await withdrawConsent().then(
      () => false,
      () => true,
    );
    setOutcome(hasFailed ? 'error' : 'success');
    setAsking(hasFailed);
  }

  return {
    isKnown,
    isGranted,
    isAsking,
    isBusy,
    outcome,
    ask() {
      setOutcome(null);
      setAsking(true);
    },
    cancel() {
      // Read from the ref at the moment of the tap, so a withdrawal that is running keeps its
      // question open.
      if (!isRunning.current) setAsking(false);
    },
    async withdraw() {
      if (isGranted) await run(withdraw);
    },
  };
}
