/*
 * Sets what the phone permits the application, and how the worker answers when it asks. Current
 * values come from the phone reading, and changes go through phone.permissions, so the card holds
 * no state of its own. Statuses of single permissions are menus with three choices; settings that
 * are simply on or off are switches.
 */
import type { PermissionName } from '@/platform/permissions/permissions.types';
import { phone } from '../links';
import { Card, Select, Switch } from '../pieces';
import type { CardProps } from '../readings';

/**
 * Gives both the labels and the order of the menus. The Record type forces an entry for each
 * permission name.
 */
const PERMISSIONS: Record<PermissionName, string> = {
  locationForeground: 'Location while in use',
  locationBackground: 'Location all the time',
  activityRecognition: 'Physical activity',
  notifications: 'Notifications',
  camera: 'Camera',
  microphone: 'Microphone',
};
/**
 * The constant types keep the keys as exact statuses, so the chosen one can be passed on without a
 * cast.
 */
const STATUSES = { granted: 'Allowed', denied: 'Refused', undetermined: 'Not asked' } as const;
/**
 * How future requests are answered, which is separate from the statuses above. With 'ask' the
 * decision is left to the person at the panel.
 */
const ANSWERS = { granted: 'Allows', denied: 'Refuses', ask: 'I decide' } as const;

export function PermissionsCard({ reading, act }: CardProps) {
  const { permissions } = reading;
  // Renamed because the reading already uses the name permissions: that one is what is shown, this
  // one is what is called.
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
          label={PERMISSIONS[name]}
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
