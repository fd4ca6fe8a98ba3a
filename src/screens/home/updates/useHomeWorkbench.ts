import { useEffect, useState } from 'react';
import { appState } from '#platform/appState';
import { openScreen } from '@/components/openScreen';
import type { FieldSubjectSnapshot } from '@/database/mobileAgentV1';
import { usePendingTaskTransitions } from '@/hooks/fieldWork/usePendingTaskTransitions';
import { useMinuteClock } from '@/hooks/hours/useMinuteClock';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { fieldSubjectSyncState } from '@/services/fieldWork/fieldSubjects';
import type { ReadState } from '@/services/foundation/readState';
import { handleMobileAgentRelease1Wake, listMobileAgentRelease1FieldSubjects } from '@/services/mobileAgent/bridge';
import { singleFlight } from '@/utils/async';
import { officeTime } from '@/utils/time';
import { type HomeWorkItem, homeWorkbenchItems, type WorkbenchInput } from './workbenchItems';

interface WorkbenchOptions extends Pick<WorkbenchInput, 'messages' | 'work'> {
  offline: boolean;
  isCurrent(): boolean;
}

const UNREAD = { subjects: [] as FieldSubjectSnapshot[], isConfirmed: false, state: 'loading' as ReadState };

const listSubjects = () => listMobileAgentRelease1FieldSubjects({ limit: 500 });

/** What there is to do now and tomorrow. Its caller starts afresh for each session. */
export function useHomeWorkbench({ messages, work, offline, isCurrent }: WorkbenchOptions) {
  const { companyId, workerId } = useSessionOwner();
  const isFocused = useIsScreenFocused();
  // Shifts end, and tomorrow comes.
  useMinuteClock(isFocused);
  const [{ subjects, isConfirmed, state }, setState] = useState(UNREAD);

  useEffect(() => {
    if (!isFocused) return;
    let hasEnded = false;
    const isValid = () => !hasEnded && isCurrent();
    const show = (change: Partial<typeof UNREAD>) => {
      if (isValid()) setState((last) => ({ ...last, state: last.state === 'error' ? 'error' : 'ready', ...change }));
    };
    const refresh = singleFlight(async () => {
      try {
        show({ subjects: await listSubjects() });
        if (offline || !isValid()) return;
        const sync = fieldSubjectSyncState(await handleMobileAgentRelease1Wake());
        show({
          subjects: await listSubjects(),
          isConfirmed: sync === 'complete',
          state: sync === 'error' ? 'error' : 'ready',
        });
      } catch {
        show({ state: 'error' });
      }
    });
    void refresh();
    const stop = appState.subscribe((state) => {
      if (state === 'active') void refresh();
    });
    return () => {
      hasEnded = true;
      stop();
    };
  }, [isFocused, offline, isCurrent]);

  const plan = homeWorkbenchItems({ companyId, workerId, subjects, messages, work, now: officeTime.now() });
  const taskIds = [...plan.now, ...plan.tomorrow].flatMap(({ taskId }) => taskId ?? []);
  return {
    plan,
    pending: usePendingTaskTransitions(taskIds, isFocused),
    state,
    /** The server has not confirmed that this is all. */
    saved: offline || !isConfirmed,
    open({ route, params }: HomeWorkItem): void {
      if (isCurrent()) openScreen({ pathname: route, params });
    },
  };
}

export type HomeWorkbenchState = ReturnType<typeof useHomeWorkbench>;
