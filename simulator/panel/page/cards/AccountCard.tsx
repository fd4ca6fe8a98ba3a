/*
 * Shows whether the worker is active and lets that be switched, and ends the session or lets it
 * expire. Each change is a call to the backend, made through `act`.
 */
import { backend } from '../links';
import { Card, Switch } from '../pieces';
import type { CardProps } from '../readings';

export function AccountCard({ workerId, backendReading, act }: CardProps) {
  // If the backend does not list the worker, the card has no name and the switch shows off.
  const worker = backendReading.workers.find(({ _id }) => _id === workerId);
  return (
    <Card title="Account" aside={worker?.name}>
      <Switch
        label="Works for the firm"
        isOn={worker?.isActive ?? false}
        onChange={(isActive) => act(() => backend.setWorkerActive({ workerId, isActive }))}
      />
      <div className="buttons">
        <button type="button" onClick={() => act(() => backend.revokeSession({ workerId }))}>
          End the session
        </button>
        <button type="button" onClick={() => act(() => backend.expireSession({ workerId }))}>
          Let the session expire
        </button>
      </div>
    </Card>
  );
}
