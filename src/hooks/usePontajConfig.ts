/*
 * Gives a component the signed-in worker's attendance settings from one of two sources. With a
 * session token they come from pontajModeService, read at once and then again on each change it
 * announces and on a timer. Without one, an authenticated worker's settings come from a live
 * query, whose answer is also handed to that service. Both paths compare signatures, so that equal
 * content in a new object causes no new snapshot.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import type { ServerPontajConfigPayload } from '@/services/attendanceMode/pontajConfigBuilder';
import {
  type PontajConfigSnapshot,
  snapshotOfConfig,
  snapshotOfServerAnswer,
} from '@/services/attendanceMode/pontajConfigSnapshot';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { isCompleteOwner, isSameOwner, useAuthStore } from '@/store/authStore';
import { hasUsableSession, type SignIn } from '@/store/signedIn';
import { buildStableSnapshotSignature } from '@/utils/stableSnapshotSignature';
import { timers } from '@/utils/time';
import { useLiveQuery } from './useLiveQuery';
import { useHasToken, useSessionOwner } from './useSessionOwner';

const POLL_MS = 3000;

/**
 * The snapshot is kept together with the owner it was read for, so that it can be refused in the
 * very render in which the owner changes, before the effect has run again.
 */
interface Held {
  owner: SignIn;
  signature: string;
  snapshot: PontajConfigSnapshot;
}

/** What the attendance mode service knows of this worker; it may still serve the one before. */
function readServiceConfig(owner: SignIn): Held | null {
  const config = pontajModeService.getConfig();
  const snapshot = snapshotOfConfig(config);
  // A config that names no runtimeOwner is accepted for the present owner; one that names another
  // is treated as unknown.
  if (!snapshot || (config.runtimeOwner && !isSameOwner(config.runtimeOwner, owner))) return null;
  return { owner, signature: buildStableSnapshotSignature(snapshot), snapshot };
}

/** How the signed-in worker's attendance is recorded, as of now; null while that is not known. */
export function usePontajConfig({ enabled = true }: { enabled?: boolean } = {}): PontajConfigSnapshot | null {
  const owner = useSessionOwner();
  const hasToken = useHasToken();
  const isAuthenticated = useAuthStore((state) => state.isAuthenticated);
  // A missing generation becomes NaN or 0 here, and neither is above 0, so initialize waits for a
  // numbered session.
  const mayInitialize = useAuthStore(hasUsableSession) && Number(owner.sessionGeneration) > 0;
  const [held, setHeld] = useState(() => (enabled ? readServiceConfig(owner) : null));

  useEffect(() => {
    if (!enabled || !hasToken) return;
    let isStopped = false;
    const refresh = () => {
      if (isStopped) return;
      const latest = readServiceConfig(owner);
      if (!latest) return;
      const isHeld = (present: Held | null) => present?.owner === owner && present.signature === latest.signature;
      // Handing back the same object lets React skip the render, which matters as this runs every
      // three seconds.
      setHeld((present) => (isHeld(present) ? present : latest));
    };
    refresh();
    const interval = timers.setInterval(refresh, POLL_MS);
    const stopListening = pontajModeService.onConfigChange(refresh);
    if (mayInitialize && isCompleteOwner(owner)) {
      // A failed initialize is passed over: the timer and the listener go on reading. It may also
      // resolve after the cleanup, which is why refresh looks at isStopped first.
      pontajModeService.initialize(owner.workerId).then(refresh, () => undefined);
    }
    return () => {
      isStopped = true;
      timers.clearInterval(interval);
      stopListening();
    };
  }, [enabled, hasToken, owner, mayInitialize]);

  const answered = useServerAnswer(enabled && isAuthenticated && !hasToken);
  // The server's answer goes first. What is held counts only with a token and for this very owner
  // object; otherwise the result is null rather than the last worker's settings.
  return answered ?? (hasToken && held?.owner === owner ? held.snapshot : null);
}

/** For a worker without a session token, who has no other way to his settings. */
function useServerAnswer(isAsked: boolean): PontajConfigSnapshot | null {
  const { answer } = useLiveQuery<ServerPontajConfigPayload | null>(
    'mobileConfig:getPontajConfigForWorker',
    isAsked ? {} : null,
  );
  const signature = answer ? buildStableSnapshotSignature(answer) : null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same answer comes as a new record each time
  const learned = useMemo(() => (answer ? snapshotOfServerAnswer(answer) : null), [signature]);

  const applied = useRef<string | null>(null);
  useEffect(() => {
    if (!learned) return;
    // An answer can change outside its settings, so these are compared by themselves before they
    // are applied to the service again.
    const settings = buildStableSnapshotSignature(learned.settings);
    if (settings === applied.current) return;
    applied.current = settings;
    pontajModeService.applyServerConfig(learned.settings);
  }, [learned]);
  return learned?.snapshot ?? null;
}
