/*
 * Finds the worker's coordinates from one of two sources: the native attendance display location
 * while the native authority is active, otherwise a fresh measurement bracketed by checks of the
 * sensing permission. Refusal and failure both come out as null, so a caller cannot tell them
 * apart.
 */
import { location } from '#platform/location';
import { isMobileNativeAttendanceAuthorityActive } from '@/services/attendanceCore/authoritySubmit';
import { getNativeAttendanceDisplayLocation } from '@/services/attendanceCore/displayEligibility';
import {
  getAttendanceSensingEligibility,
  subscribeAttendanceSensingPrivacy,
} from '@/services/attendanceCore/sensingPrivacy';

export interface ForegroundLocation {
  latitude: number;
  longitude: number;
  accuracy: number | null;
}

export const locationText = ({ latitude, longitude }: Pick<ForegroundLocation, 'latitude' | 'longitude'>) =>
  `${latitude},${longitude}`;

/** Where the worker is now, or null where the phone may not or cannot tell. Never rejects. */
export async function getCurrentForegroundLocation(workerId: string | null): Promise<ForegroundLocation | null> {
  try {
    // Without await here, a rejected measurement would slip past the catch below and reach the
    // caller.
    if (!isMobileNativeAttendanceAuthorityActive()) return await measureWhileAllowed();
    return (await getNativeAttendanceDisplayLocation({ workerId }))?.coords ?? null;
  } catch {
    return null;
  }
}

/** A permission that ends, or passes to another worker or interval, during the measurement makes it void. */
async function measureWhileAllowed(): Promise<ForegroundLocation | null> {
  const granted = getAttendanceSensingEligibility();
  if (!granted.allowed) return null;
  const isStillGranted = () => {
    const { allowed, companyId, workerId, interval } = getAttendanceSensingEligibility();
    return (
      allowed &&
      companyId === granted.companyId &&
      workerId === granted.workerId &&
      interval?.id === granted.interval?.id
    );
  };
  // Stays true once set: a permission withdrawn and granted again during the measurement still
  // voids the position, though the check at the end would find it restored.
  let wasLost = false;
  const unsubscribe = subscribeAttendanceSensingPrivacy(() => {
    wasLost ||= !isStillGranted();
  });
  try {
    const { latitude, longitude, accuracy } = await location.current({ accuracy: 'balanced' });
    return wasLost || !isStillGranted() ? null : { latitude, longitude, accuracy };
  } finally {
    // Runs when the measurement rejects as well, so no listener is left behind.
    unsubscribe();
  }
}
