/*
 * Draws the button that sends waiting attendance, or nothing while canSend is false; its label
 * follows sending.
 */
import { Button } from '@/components/Button';
import { useMobileCopy } from '@/i18n';
import type { useWaitingAttendance } from './useWaitingAttendance';

/** Offered as long as something waits that can be sent. */
export function SendWaitingButton({ canSend, sending, send }: ReturnType<typeof useWaitingAttendance>) {
  const { copy } = useMobileCopy();
  if (!canSend) return null;
  // A failed sending changes the words but leaves the button enabled, so the next press is the
  // retry.
  const label =
    (sending === 'running' && copy('Se trimite…')) ||
    (sending === 'failed' && copy('Nu s-a putut trimite. Încearcă din nou.')) ||
    copy('Trimite acum');
  return <Button isDisabled={sending === 'running'} label={label} onPress={send} testID="send-waiting-btn" />;
}
