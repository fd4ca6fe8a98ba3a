import type { PermissionsPort } from '../permissions/permissions.types';
import type { PhoneLink } from './phoneLink';

export const simulatedPermissions = (link: () => PhoneLink): PermissionsPort => ({
  get: (name) => link().services.permissions.get(name),
  request: (name, explanation) => link().services.permissions.request(name, explanation),
  locationServicesEnabled: () => link().services.permissions.locationServicesEnabled(),
});
