import type { ToastMessage } from '@/services/feedback/toastService';

const MAX_VISIBLE = 3;

/** The toasts on the screen after a message of the toast service, oldest first. */
export function reduceToasts(toasts: readonly ToastMessage[], message: ToastMessage): readonly ToastMessage[] {
  const others = toasts.filter(({ id }) => id !== message.id);
  if (message._dismiss) return others;
  const { id, type, message: text, description, duration, action } = message;
  return [...others, { id, type, message: text, description, duration, action }].slice(-MAX_VISIBLE);
}
