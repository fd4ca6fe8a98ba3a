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
      try {
        await useAuthStore.getState().clearTrackingConsent();
        setOutcome('success');
        setAsking(false);
      } catch {
        setOutcome('error');
      }
      isInFlight.current = false;
      setBusy(false);
    },
  };
}
