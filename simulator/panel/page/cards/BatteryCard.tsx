/*
 * Shows the simulated phone's battery and changes its charge, charger and low-power state. The
 * reading fills the controls, and each control sends back just the field it changed, through
 * `act`.
 */
import { phone } from '../links';
import { Card, Select, Switch } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

/**
 * The keys carry two decimals because the card finds the current level with `toFixed(2)`: 0.8
 * becomes '0.80', and `Number` turns it back into 0.8. A key written '0.8' would not match. 'none'
 * stands for a null level.
 */
const LEVELS = { '1.00': '100 %', '0.80': '80 %', '0.50': '50 %', '0.25': '25 %', '0.10': '10 %', none: 'No reading' };

export function BatteryCard({ act }: CardProps) {
  const { value: battery } = useReading(() => phone.battery.state());
  if (!battery) return null;
  const set = (next: Partial<typeof battery>) => act(() => phone.battery.set(next));
  return (
    <Card title="Battery">
      <Select<string>
        label="Charge"
        value={battery.level?.toFixed(2) ?? 'none'}
        options={LEVELS}
        onChoose={(level) => set({ level: level === 'none' ? null : Number(level) })}
      />
      <Switch label="On the charger" isOn={battery.isPluggedIn} onChange={(isPluggedIn) => set({ isPluggedIn })} />
      <Switch
        label="Low-power mode"
        isOn={battery.isLowPowerMode}
        onChange={(isLowPowerMode) => set({ isLowPowerMode })}
      />
    </Card>
  );
}
