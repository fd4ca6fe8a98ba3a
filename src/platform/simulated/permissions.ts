import type { PermissionAnswer, PermissionName, PermissionsPort } from '../permissions/permissions.types';
import type { PhoneLink } from './phoneLink';

/** Android tells of these only whether they are granted, until it is asked. */
const UNTOLD: PermissionName[] = ['activityRecognition', 'camera', 'microphone'];
const untold: PermissionAnswer = { status: 'undetermined', canAskAgain: true };

export const simulatedPermissions = (link: () => PhoneLink): PermissionsPort => ({
  async get(name) {
    const answer = await link().services.permissions.get(name);
    return answer.status !== 'granted' && UNTOLD.includes(name) ? untold : answer;
  },
  request: (name, explanation) => link().services.permissions.request(name, explanation),
  locationServicesEnabled: () => link().services.permissions.locationServicesEnabled(),
});
