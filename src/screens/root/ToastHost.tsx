/*
 * Keeps the visible toasts and folds each message of the service into them. A dismissal goes to
 * the service, not straight into this state.
 */
import { useEffect, useState } from 'react';
import { ToastContainer } from '@/components/Toast';
import { type ToastMessage, toastService } from '@/services/feedback/toastService';
import { reduceToasts } from './reduceToasts';

export function ToastHost() {
  const [toasts, setToasts] = useState<readonly ToastMessage[]>([]);
  useEffect(() => {
    // The updater form lets messages that arrive between two renders build on each other.
    const stop = toastService.subscribe((message) => setToasts((latest) => reduceToasts(latest, message)));
    return () => void stop();
  }, []);
  return <ToastContainer toasts={toasts} onDismiss={(id) => toastService.dismiss(id)} />;
}
