import { useCallback, useEffect, useRef, useState } from 'react';
import { useWorkerQuery } from '@/hooks/useLiveQuery';
import { useRead } from '@/hooks/useRead';
import { alertService } from '@/services/feedback/alertService';
import { kioskService } from '@/services/kiosk/kioskService';
import type { KioskRosterWorker } from '@/services/kiosk/types';
import { rosterSignature } from './rules';

const SHOWN_ACTIVITY = 10;

const readKiosk = () => ({
  status: kioskService.getStatus(),
  sessions: kioskService.getActiveSessions(),
  activity: kioskService.getActivityLog(SHOWN_ACTIVITY),
  workers: kioskService.getWorkerList(),
});

export type KioskView = ReturnType<typeof readKiosk>;

/** Opens the kiosk, and holds what it knows. It is "empty" until its site is chosen. */
export function useKiosk() {
  const [view, setView] = useState(readKiosk);
  const refresh = useCallback(() => setView(readKiosk()), []);
  useEffect(() => kioskService.subscribe(refresh), [refresh]);

  const opening = useRead('kiosk', async () => {
    const isRead = await kioskService.initialize();
    refresh();
    if (!isRead) throw new Error('kiosk_unreadable');
    return kioskService.isConfigured() || null;
  });
  const chooseProject = ({ _id, name }: { _id: string; name: string }) =>
    kioskService.setProject(_id, name).then(
      () => opening.amend(() => true),
      () => void alertService.show({ title: 'Eroare', message: 'Proiectul nu a putut fi salvat. Încearcă din nou.' }),
    );
  const chooseAgain = () => opening.amend(() => null);
  const isChoosingAgain = opening.state === 'empty' && Boolean(view.status.config?.projectId);
  const keepChosen = isChoosingAgain ? () => opening.amend(() => true) : undefined;
  return { state: opening.state, view, refresh, chooseProject, chooseAgain, keepChosen, tryAgain: opening.refresh };
}

/** Keeps the kiosk's PINs and cards in step with the backend. */
export function useKioskRoster(projectId: string | undefined, selectedId: string | undefined, onApplied: () => void) {
  const { answer: roster } = useWorkerQuery<KioskRosterWorker[]>(
    'workers:listKioskRosterForSession',
    projectId ? { projectId } : null,
  );
  // Noted when it is handed over, not when it is done: a change that is taken back meanwhile must still follow it.
  const handedOver = useRef<string | null>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a roster that failed is tried again when a worker is chosen
  useEffect(() => {
    if (!roster || !projectId) return;
    const signature = rosterSignature(projectId, roster);
    if (signature === handedOver.current) return;
    handedOver.current = signature;
    kioskService.syncWorkersFromServer(roster).then(onApplied, () => {
      if (handedOver.current === signature) handedOver.current = null;
    });
  }, [roster, projectId, selectedId, onApplied]);
}
