/*
 * Switches the phone's network and moves the application through its life: opened, sent to the
 * background, killed, or restarted with the phone. Opening goes through the screen, whereas the
 * other steps act on the phone directly.
 */
import { phone } from '../links';
import { NETWORKS, networkOf, setNetwork } from '../network';
import type { Screen } from '../Phone';
import { Card, Select } from '../pieces';
import type { Act, PhoneReading } from '../readings';

/** Network, and the application's own life. */
export function PhoneCard({ reading, screen, act }: { reading: PhoneReading; screen: Screen; act: Act }) {
  // Whether the application runs is checked first, so appState counts only for a running one. Any
  // state other than 'active' reads as the background.
  const state = !reading.isRunning ? 'closed' : reading.appState === 'active' ? 'in front' : 'in the background';
  return (
    <Card title="Phone" aside={`Orvanta is ${state}`}>
      <Select
        label="Network"
        value={networkOf(reading.network)}
        options={NETWORKS}
        onChoose={(network) => act(() => setNetwork(network))}
      />
      <div className="buttons">
        <button type="button" onClick={() => act(() => screen.open())}>
          Open
        </button>
        <button type="button" onClick={() => act(() => phone.application.setState('background'))}>
          To the background
        </button>
        <button type="button" onClick={() => act(() => phone.application.kill())}>
          Kill
        </button>
        <button type="button" onClick={() => act(() => phone.device.restart())}>
          Restart the phone
        </button>
      </div>
    </Card>
  );
}
