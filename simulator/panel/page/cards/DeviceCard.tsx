/*
 * Changes the device-level conditions the application meets on the simulated phone: screen reader,
 * lock, network cost, build type and the back key. Most values come from one combined reading, but
 * the network's cost comes from the shared `reading`. Each control sends its own change through
 * `act`.
 */
import { phone } from '../links';
import { Card, Select, Switch } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

const LOCKS = { none: 'No lock', opened: 'Opened when asked for', refused: 'Nobody here can open it' };

export function DeviceCard({ reading, act }: CardProps) {
  // The three calls are answered as one value, so the card appears only when all of them have
  // succeeded. Their order must match the destructuring below.
  const { value } = useReading(() =>
    Promise.all([phone.device.state(), phone.screenReader.isOn(), phone.settings.lock()]),
  );
  if (!value) return null;
  const [device, hasScreenReader, lock] = value;
  // Unset flags are shown as off. The development switch is on for exactly 'development'; any
  // other environment name shows as off, and switching it off writes 'production'.
  return (
    <Card title="Device">
      <Switch
        label="Screen reader"
        isOn={hasScreenReader}
        onChange={(isOn) => act(() => phone.screenReader.set(isOn))}
      />
      <Select
        label="Screen lock"
        value={lock}
        options={LOCKS}
        onChoose={(next) => act(() => phone.settings.setLock(next))}
      />
      <Switch
        label="The network is expensive"
        isOn={reading.network.isExpensive ?? false}
        onChange={(isExpensive) => act(() => phone.network.set({ isExpensive }))}
      />
      <Switch
        label="Counts as a physical phone"
        isOn={device.isPhysical ?? false}
        onChange={(isPhysical) => act(() => phone.device.set({ isPhysical }))}
      />
      <Switch
        label="Development build"
        isOn={device.environmentName === 'development'}
        onChange={(isOn) => act(() => phone.device.set({ environmentName: isOn ? 'development' : 'production' }))}
      />
      <Switch
        label="Automation harness"
        isOn={device.configurationExtras[0]?.automationHarnessEnabled === true}
        onChange={(automationHarnessEnabled) => {
          // The extras are sent as a whole array, so the first entry is copied with its other
          // fields and the remaining entries are passed along. If the array is empty, `extra` is
          // undefined, spreading it adds nothing, and the result is one entry with just this flag.
          const [extra, ...others] = device.configurationExtras;
          act(() => phone.device.set({ configurationExtras: [{ ...extra, automationHarnessEnabled }, ...others] }));
        }}
      />
      <div className="buttons">
        <button type="button" onClick={() => act(() => phone.application.pressBack())}>
          Press the back key
        </button>
      </div>
    </Card>
  );
}
