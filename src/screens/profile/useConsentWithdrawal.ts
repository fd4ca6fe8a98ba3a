import { useRef, useState } from 'react';
import { useAuthStore } from '@/store/authStore';

export type ConsentWithdrawal = ReturnType<typeof useConsentWithdrawal>;

export function useConsentWithdrawal() {
  const isKnown = useAuthStore((session) => session.hasTrackingConsent !== null);
  const isGranted = useAuthStore((session) => session.trackingConsentAccepted === true) && isKnown;
  const [isAsking, setAsking] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [outcome, setOutcome] = useState<'success' | 'error' | null>(null);
  const isInFlight = useRef(false);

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
      if (!isInFlight.current) setAsking(false);
    },
    async withdraw() {
      if (isInFlight.current || !isGranted) return;
      isInFlight.current = true;
      setBusy(true);
      setOutcome(null);
      let hasFailed = false;
      try {
        await useAuthStore.getState().clearTrackingConsent();
      } catch {
        // On a full phone it counts all the same, and the server is told.
        hasFailed = useAuthStore.getState().trackingConsentAccepted === true;
      }
      setOutcome(hasFailed ? 'error' : 'success');
      setAsking(hasFailed);
      isInFlight.current = false;
      setBusy(false);
    },
  };
}
