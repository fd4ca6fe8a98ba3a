import { useAuthStore } from '@/store/authStore';
import { attempt } from '@/utils/attempt';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '../module';
import { attendanceCorePartner } from '../partners';
import { nativeSensingPermission } from './nativePermission';

let hearsNativeCore = false;

function hearNativeCore(): void {
  if (hearsNativeCore || !isAttendanceCoreNativeAvailable()) return;
  attendanceCoreModule.addPrivacyChangeListener(acceptAttendanceSensingPermission);
  hearsNativeCore = true;
}

/** Takes over the native core's decision, unless a newer one is already known. */
export function acceptAttendanceSensingPermission(permission: unknown): void {
  nativeSensingPermission.accept(permission);
}

/**
 * Calls the listener whenever an answer about sensing may have changed: it asks again by itself.
 * Answers its stop.
 */
export function subscribeAttendanceSensingPrivacy(listener: () => void): () => void {
  const tell = () => void attempt(listener);
  nativeSensingPermission.listeners.add(listener);
  attempt(hearNativeCore);

  const followConfig = () => attempt(() => attendanceCorePartner('pontajModeService').onConfigChange(tell));
  let leaveConfig = followConfig();
  const leaveSession = attempt(() =>
    useAuthStore.subscribe(() => {
      // The mode service forgets its listeners at every sign-out; one that it still has is not added twice.
      leaveConfig = followConfig();
      tell();
    }),
  );
  return () => {
    nativeSensingPermission.listeners.delete(listener);
    attempt(() => leaveSession?.());
    attempt(() => leaveConfig?.());
  };
}
