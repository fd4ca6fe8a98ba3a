import { useSyncExternalStore } from 'react';
import { useMobileCopy } from '@/i18n';
import { alertService } from '@/services/feedback/alertService';
import { Button } from './Button';
import { DialogWindow } from './DialogWindow';

/** Draws what the alert service is asked to say, in the worker's language; the root layout holds the only one. */
export function AlertHost() {
  const { copy } = useMobileCopy();
  const alert = useSyncExternalStore(alertService.subscribe, alertService.current, alertService.current);
  if (!alert) return null;
  const buttons = alert.buttons ?? ['OK'];
  const foremost = alert.destructive ? 0 : buttons.length - 1;
  return (
    // The next one has a window of its own, or the second of two taps would answer it, too.
    <DialogWindow
      key={alert.id}
      title={copy(alert.title)}
      message={alert.message && copy(alert.message)}
      onClose={() => alert.answer(0)}
    >
      {buttons.map((label, place) => (
        <Button
          key={label}
          variant={place === foremost ? 'primary' : 'ghost'}
          label={copy(label)}
          onPress={() => alert.answer(place)}
        />
      ))}
    </DialogWindow>
  );
}
