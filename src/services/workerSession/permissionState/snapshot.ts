/*
 * Reads the phone's permission answers and folds them into one flat set of statuses. The
 * foreground location answer comes first, because it decides whether background location is asked
 * about at all and also supplies the precision. A failed read of the camera, activity recognition
 * or location services becomes 'undetermined', while a failed location or notification read
 * rejects the whole snapshot. A second entry point answers yes or no on location alone and turns
 * such a failure into false.
 */
import { type PermissionsPort, permissions } from '#platform/permissions';
import { resolveForegroundLocationPrecision } from '../foregroundLocationPrecision';
import { readAndroidBackgroundPermissions } from './backgroundStates';
import type { PermissionSnapshot, PermissionStatus } from './types';

/** Android cannot tell a refusal from a question that was never asked. */
async function readActivityRecognition(): Promise<PermissionStatus> {
  const answer = await permissions.get('activityRecognition').catch(() => null);
  return answer?.status === 'granted' ? 'granted' : 'undetermined';
}

async function readLocationServices(): Promise<PermissionStatus> {
  try {
    return (await permissions.locationServicesEnabled()) ? 'granted' : 'denied';
  } catch {
    return 'undetermined';
  }
}

export async function readPermissionSnapshot(): Promise<PermissionSnapshot> {
  const [foreground, notices] = await Promise.all([
    permissions.get('locationForeground'),
    permissions.get('notifications'),
  ]);
  // Without a foreground grant the background question is skipped, and the null in its place reads
  // as 'undetermined' below.
  const [background, camera, activityRecognition, locationServices, backgroundStates] = await Promise.all([
    foreground.status === 'granted' ? permissions.get('locationBackground') : null,
    permissions.get('camera').catch(() => null),
    readActivityRecognition(),
    readLocationServices(),
    readAndroidBackgroundPermissions(),
  ]);
  return {
    location: foreground.status,
    locationBackground: background?.status ?? 'undetermined',
    locationPrecise: resolveForegroundLocationPrecision(foreground).preciseGranted ? 'granted' : 'denied',
    locationServices,
    ...backgroundStates,
    activityRecognition,
    camera: camera?.status ?? 'undetermined',
    notifications: notices.status,
  };
}

/** The phone's own word on the location, for a native core that has not noticed a change yet. Never rejects. */
export async function resolveOsCriticalLocationGranted({
  getForeground = () => permissions.get('locationForeground'),
  getBackground = () => permissions.get('locationBackground'),
}: Partial<
  Record<'getForeground' | 'getBackground', () => ReturnType<PermissionsPort['get']>>
> = {}): Promise<boolean> {
  try {
    // Without a precise grant the answer is already no, so the background permission is not read.
    if (!resolveForegroundLocationPrecision(await getForeground()).preciseGranted) return false;
    return (await getBackground()).status === 'granted';
  } catch {
    return false;
  }
}
