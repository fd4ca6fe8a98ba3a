import { router, useLocalSearchParams } from 'expo-router';
import { useCallback, useEffect, useState } from 'react';
import { appState } from '#platform/appState';
import { useQueuedMaterialWork } from '@/hooks/materials/useQueuedMaterialWork';
import { useAssignedProjects } from '@/hooks/sites/useAssignedProjects';
import { useBackendConnected } from '@/hooks/useBackendConnected';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { feedback } from '@/services/feedback';
import type { Place } from '@/services/foundation/drafts/meant';
import { whenOnline } from '@/services/foundation/phoneOnline';
import type { ReadState } from '@/services/foundation/readState';
import { handleMobileAgentRelease1Wake } from '@/services/mobileAgent/bridge';
import { drainPendingSubmissions } from '@/services/submissions';
import { trimmedOrNull } from '@/utils/plainData';
import { useReceiptForm } from './receipt/useReceiptForm';

type ServerList = 'requests' | 'approvals' | 'deliveries' | 'uses';
export type NoteList = (list: ServerList, state: ReadState) => void;

interface Opening {
  sheet: 'request' | 'use';
  preset: Place | null;
}

/** Lives for one sign-in. */
export function useMaterialsScreen() {
  const queued = useQueuedMaterialWork();
  const { refresh: reload } = queued;

  /** Brings what waits to the server. It waits for a connection, so nothing waits for it. */
  const exchange = useCallback(async (): Promise<void> => {
    await handleMobileAgentRelease1Wake()
      .then(() => drainPendingSubmissions())
      .catch(() => undefined);
    await reload();
  }, [reload]);

  const [refreshes, setRefreshes] = useState(0);
  const refreshLists = useCallback(() => setRefreshes((count) => count + 1), []);
  const refreshing = useOneAtATime();
  const [{ requests, ...others }, setLists] = useState<Partial<Record<ServerList, ReadState>>>({});
  // What is known of a list stands while it is read again.
  const noteList = useCallback<NoteList>((list, state) => {
    if (state !== 'loading') setLists((held) => ({ ...held, [list]: state }));
  }, []);

  const sites = useAssignedProjects();
  // What is asked while nobody answers fails, also where the phone believes that it is online. It is asked again then.
  const isReached = useBackendConnected() && !sites.offline;
  useEffect(() => (isReached ? undefined : refreshLists), [isReached, refreshLists]);

  const [opening, setOpening] = useState<Opening | null>(null);
  const formProps = (sheet: Opening['sheet']) => ({
    sites,
    isOpen: opening?.sheet === sheet,
    preset: opening?.sheet === sheet ? opening.preset : null,
    onSaved: () => void reload().then(exchange).then(refreshLists),
  });
  const receipt = useReceiptForm(refreshLists);

  useEffect(() => {
    // Also without a network: what an earlier version left in the queue goes to the agent, and shows here.
    void drainPendingSubmissions().then(reload, reload);
    const stops = [whenOnline(exchange), appState.subscribe((state) => state === 'active' && refreshLists())];
    return () => {
      for (const stop of stops) stop();
    };
  }, [exchange, reload, refreshLists]);

  const parameters = useLocalSearchParams();
  const open = trimmedOrNull(parameters.open);
  const projectId = trimmedOrNull(parameters.projectId);
  const taskId = trimmedOrNull(parameters.taskId);
  useEffect(() => {
    if (!open) return;
    if (open === 'request' || open === 'use') setOpening({ sheet: open, preset: { projectId, taskId } });
    router.setParams({ open: undefined });
  }, [open, projectId, taskId]);

  function openSheet(sheet: Opening['sheet'], preset: Place | null): void {
    feedback('navigate');
    setOpening({ sheet, preset });
  }

  return {
    queued,
    refreshes,
    /** Also moves on when the server has taken something from the phone: less waits then. */
    ownListsKey: refreshes - (queued.answer?.length ?? 0),
    refreshLists,
    isRefreshing: refreshing.isBusy,
    requests,
    noteList,
    /** What was not read yet must not look as if there were nothing. */
    isCutOff: [requests, ...Object.values(others)].includes('offline'),
    isListMissing: Object.values(others).includes('error'),
    formProps,
    receipt,
    openRequest: () => openSheet('request', null),
    openUse: () => openSheet('use', { projectId, taskId }),
    closeSheet: () => setOpening(null),
    refresh(): void {
      refreshLists();
      void refreshing.run(reload);
    },
  };
}
