import { useEffect, useReducer, useState } from 'react';
import { useStore } from 'zustand';
import type { NativeDisplayOwner } from '@/services/attendanceCore/displayEligibility';
import { getAttendancePrivacyNow, subscribeAttendanceSensingPrivacy } from '@/services/attendanceCore/sensingPrivacy';
import { timers } from '@/utils/time';
import { getNativeUiEligibility, NativeWatch, readDisplayScopeKey } from './nativeWatch';

/** What the native core shows of the worker, for as long as it may be shown. */
export function useNativeDisplay(isFollowed: boolean, owner: NativeDisplayOwner) {
  const [watch] = useState(() => new NativeWatch());
  const reading = useStore(watch.store);
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  useEffect(() => (isFollowed ? watch.start() : undefined), [watch, isFollowed]);
  useEffect(() => (isFollowed ? subscribeAttendanceSensingPrivacy(drawAgain) : undefined), [isFollowed]);

  // What was being read under the earlier scope is dropped, and the next reading is seconds away.
  const scopeKey = isFollowed ? readDisplayScopeKey() : null;
  useEffect(() => {
    if (scopeKey) void watch.refresh();
  }, [watch, scopeKey]);

  const { eligibility, fix } = getNativeUiEligibility(reading, owner);
  const cutoffAt = isFollowed && eligibility.allowed ? eligibility.cutoffAt : null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each reading may have corrected the privacy clock
  useEffect(() => {
    const delay = (cutoffAt ?? Number.NaN) - getAttendancePrivacyNow();
    if (!Number.isFinite(delay)) return;
    const cutoff = timers.setTimeout(drawAgain, Math.max(0, delay) + 1);
    return () => timers.clearTimeout(cutoff);
  }, [cutoffAt, reading.projection]);

  return { ...reading, eligibility, fix, scopeKey, watch };
}
