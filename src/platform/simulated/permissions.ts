import type { PermissionAnswer, PermissionName, PermissionsPort } from '../permissions/permissions.types';
import type { PhoneLink } from './phoneLink';

/** Of these Android tells who was never asked from who has refused for good only once it is asked. */
const UNTOLD: PermissionName[] = ['activityRecognition', 'camera', 'microphone'];
const untold: PermissionAnswer = { status: 'undetermined', canAskAgain: true };

export const simulatedPermissions = (link: () => PhoneLink): PermissionsPort => ({
  async get(name) {
    const answer = await link().services.permissions.get(name);
    return !answer.canAskAgain && UNTOLD.includes(name) ? untold : answer;
  },
  request: (name) => link().services.permissions.request(name),
  locationServicesEnabled: () => link().services.permissions.locationServicesEnabled(),
});
