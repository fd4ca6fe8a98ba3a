export {
  type DisplayEligibility,
  getPontajNativeDisplayFix,
  getPontajNativeDisplayProject,
  type NativeDisplayContext,
  type NativeDisplayFix,
  type NativeDisplayOwner,
  pontajDisplayEligibilityKey,
  resolvePontajNativeDisplayEligibility,
} from './decisions';
export { createPontajDisplayLocationRequest, type DisplayLocationRequest } from './locationRequest';
export { observeNativeAttendanceDisplay } from './observer';
export type { DisplayPosition } from './position';
export {
  getNativeAttendanceDisplayLocation,
  type NativeDisplayFilter,
  type NativeDisplayInput,
  readNativeAttendanceDisplay,
} from './reader';
