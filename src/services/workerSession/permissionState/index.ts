export { waitForAppReturn } from './appReturn';
export { isEndToEndAutomationEnabled } from './automationMode';
export { type AndroidBackgroundPermissionStates, readAndroidBackgroundPermissions } from './backgroundStates';
export { PERMISSION_DESCRIPTIONS } from './descriptions';
export { askForPermission } from './requests';
export { readPermissionSnapshot, resolveOsCriticalLocationGranted } from './snapshot';
export {
  CRITICAL_PERMISSIONS,
  type CriticalPermission,
  hasRequiredAndroidPermissions,
  type PermissionKey,
  type PermissionSnapshot,
  type PermissionStatus,
} from './types';
