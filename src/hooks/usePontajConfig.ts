import { useEffect, useMemo, useRef, useState } from 'react';
import type { ServerPontajConfigPayload } from '@/services/attendanceMode/pontajConfigBuilder';
import {
  type PontajConfigSnapshot,
  snapshotOfConfig,
  snapshotOfServerAnswer,
} from '@/services/attendanceMode/pontajConfigSnapshot';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { useAuthStore } from '@/store/authStore';
import { hasUsableSession } from '@/store/signedIn';
import { buildStableSnapshotSignature } from '@/utils/stableSnapshotSignature';
import { timers } from '@/utils/time';
import { useLiveQuery } from './useLiveQuery';
import { useHasToken, useSessionOwner } from './useSessionOwner';

const POLL_MS = 3000;

interface Held {
  /** Whose it is. */
  owner: string;
  signature: string;
  snapshot: PontajConfigSnapshot;
}

const NOTHING_HELD = { owner: '', signature: '', snapshot: null };

/** What the attendance mode service knows of this worker; it may still serve the one before. */
function readServiceConfig(owner: string): Held | typeof NOTHING_HELD {
  const config = pontajModeService.getConfig();
  const { runtimeOwner: served } = config;
  const snapshot = snapshotOfConfig(config);
  if (!snapshot || (served && ownerKey(served) !== owner)) return NOTHING_HELD;
  return { owner, signature: buildStableSnapshotSignature(snapshot), snapshot };
}

function ownerKey({ companyId, workerId }: { companyId?: string | null; workerId?: string | null }): string {
  return JSON.stringify([companyId ?? null, workerId ?? null]);
}

/** How the signed-in worker's attendance is recorded, as of now; null while that is not known. */
export function usePontajConfig({ enabled = true }: { enabled?: boolean } = {}): PontajConfigSnapshot | null {
  const session = useSessionOwner();
  const hasToken = useHasToken();
  const isAuthenticated = useAuthStore((state) => state.isAuthenticated);
  const mayInitialize = useAuthStore(hasUsableSession) && Number(session.sessionGeneration) > 0;
  const owner = ownerKey(session);
  const [held, setHeld] = useState(() => (enabled && hasToken ? readServiceConfig(owner) : NOTHING_HELD));

  useEffect(() => {
    if (!enabled) return;
    if (!hasToken) {
      setHeld(NOTHING_HELD);
      return;
    }
    let isStopped = false;
    const refresh = () => {
      if (isStopped) return;
      const latest = readServiceConfig(owner);
      if (latest.snapshot) setHeld((present) => (isEqual(present, latest) ? present : latest));
    };
    refresh();
    const interval = timers.setInterval(refresh, POLL_MS);
    const stopListening = pontajModeService.onConfigChange(refresh);
    const { companyId, workerId } = session;
    if (mayInitialize && companyId && workerId) {
      pontajModeService.initialize(workerId).then(refresh, () => undefined);
    }
    return () => {
      isStopped = true;
      timers.clearInterval(interval);
      stopListening();
    };
  }, [enabled, hasToken, session, owner, mayInitialize]);

  const answered = useServerAnswer(enabled && isAuthenticated && !hasToken);
  return answered ?? (held.owner === owner ? held.snapshot : null);
}

function isEqual(one: { owner: string; signature: string }, other: { owner: string; signature: string }): boolean {
  return one.owner === other.owner && one.signature === other.signature;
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
    const settings = buildStableSnapshotSignature(learned.settings);
    if (settings === applied.current) return;
    applied.current = settings;
    pontajModeService.applyServerConfig(learned.settings);
  }, [learned]);
  return learned?.snapshot ?? null;
}
