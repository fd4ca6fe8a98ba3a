import { useSyncExternalStore } from 'react';
import { alertService } from '../services/alertService';
import { Button } from './Button';
import { DialogWindow } from './DialogWindow';

/** Draws what the alert service is asked to say; the root layout holds the only one. */
export function AlertHost() {
  const alert = useSyncExternalStore(alertService.subscribe, alertService.current, alertService.current);
  if (!alert) return null;
  const buttons = alert.buttons ?? ['OK'];
  return (
    <DialogWindow title={alert.title} message={alert.message} onClose={() => alert.answer(0)}>
      {buttons.map((label, place) => (
        <Button
          key={label}
          variant={place === buttons.length - 1 ? 'primary' : 'ghost'}
          label={label}
          onPress={() => alert.answer(place)}
        />
      ))}
    </DialogWindow>
  );
}
