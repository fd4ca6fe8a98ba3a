import type { PermissionName } from '@/platform/permissions/permissions.types';
import { type Backend, DEMONSTRATION } from '../backend';
import type { PhoneControl } from '../phone';

/** A phone that its worker has already set up, in a firm that has no notice to be signed. */
export function allowEverything({ permissions }: PhoneControl, backend: Backend, more: PermissionName[] = []): void {
  backend.change((db) => db.patch('companies', DEMONSTRATION.company, { usesWorkerNotice: false }));
  for (const name of ['notifications', 'locationForeground', 'locationBackground', ...more] as const) {
    permissions.set(name, 'granted');
  }
  permissions.setExactAlarms(true);
  permissions.setBatteryOptimized(false);
  permissions.setPausesUnusedApp(false);
}

export function standOn({ position }: PhoneControl, backend: Backend, siteId: string): void {
  const { location } = backend.controls.listProjects().find(({ _id }) => _id === siteId)!;
  position.place({ latitude: location.lat, longitude: location.lng });
}
