import type { PermissionName } from '@/platform/permissions/permissions.types';
import { phone } from './links';
import { NETWORKS, networkOf, setNetwork } from './network';
import type { Screen } from './Phone';
import { Card, Select, Switch } from './pieces';
import type { Act, PhoneReading } from './readings';

/** Network, and the application's own life. */
export function PhoneCard({ reading, screen, act }: { reading: PhoneReading; screen: Screen; act: Act }) {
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

const PERMISSIONS: Partial<Record<PermissionName, string>> = {
  locationForeground: 'Location while in use',
  locationBackground: 'Location all the time',
  activityRecognition: 'Physical activity',
  notifications: 'Notifications',
};
const STATUSES = { granted: 'Allowed', denied: 'Refused', undetermined: 'Not asked' } as const;
const ANSWERS = { granted: 'Allows', denied: 'Refuses', ask: 'I decide' } as const;

export function PermissionsCard({ reading, act }: { reading: PhoneReading; act: Act }) {
  const { permissions } = reading;
  const { permissions: control } = phone;
  return (
    <Card title="Permissions">
      <Select
        label="When asked, the worker"
        value={permissions.worker}
        options={ANSWERS}
        onChoose={(answer) => act(() => control.answerRequestsWith(answer))}
      />
      {(Object.keys(PERMISSIONS) as PermissionName[]).map((name) => (
        <Select
          key={name}
          label={PERMISSIONS[name]!}
          value={permissions.statuses[name]}
          options={STATUSES}
          onChoose={(status) => act(() => control.set(name, status))}
        />
      ))}
      <Switch
        label="Exact position"
        isOn={permissions.exactLocation}
        onChange={(isOn) => act(() => control.setExactLocation(isOn))}
      />
      <Switch
        label="Location services of the phone"
        isOn={permissions.locationServices}
        onChange={(isOn) => act(() => control.setLocationServices(isOn))}
      />
      <Switch
        label="Exact alarms"
        isOn={permissions.exactAlarms}
        onChange={(isOn) => act(() => control.setExactAlarms(isOn))}
      />
      <Switch
        label="Battery saving for Orvanta"
        isOn={permissions.batteryOptimized}
        onChange={(isOn) => act(() => control.setBatteryOptimized(isOn))}
      />
      <Switch
        label="Pausing Orvanta when unused"
        isOn={permissions.pausesUnusedApp}
        onChange={(isOn) => act(() => control.setPausesUnusedApp(isOn))}
      />
    </Card>
  );
}
