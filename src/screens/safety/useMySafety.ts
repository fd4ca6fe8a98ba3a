import { useState } from 'react';
import { useBackendConnected } from '@/hooks/useBackendConnected';
import { useWorkerQuery } from '@/hooks/useLiveQuery';
import { useMobileSessionBootstrap } from '@/hooks/useMobileSessionBootstrap';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import type { WorkerSafetyRecords } from './safetyRecords';

export type MySafety = ReturnType<typeof useMySafety>;

function withoutSites({ isLoading, status }: { isLoading: boolean; status: string }): string {
  if (isLoading) return 'Se verifică locațiile atribuite…';
  return status === 'ok'
    ? 'Nu ai o locație atribuită disponibilă. Cere firmei să verifice atribuirea.'
    : 'Locațiile atribuite nu au putut fi verificate. Revino după reconectare.';
}

export function useMySafety() {
  const session = useMobileSessionBootstrap({ projectLimit: 100 });
  const isOnline = usePhoneIsOnline();
  const section = session.bootstrap?.projects;
  const sites = section?.source === 'assigned' ? session.myProjects : [];
  const [chosenId, choose] = useState<string>();
  const projectId = chosenId ?? sites[0]?._id;
  const { answer, error } = useWorkerQuery<WorkerSafetyRecords>('ssm:getMySafetyForSession', { projectId });
  return {
    hasFailed: (error ?? session.error) !== undefined,
    isConnected: useBackendConnected(),
    sites,
    areSitesPartial: section?.hasMore === true,
    whyNoSites: sites.length === 0 ? withoutSites({ ...session, isLoading: session.isLoading && isOnline }) : null,
    projectId,
    choose,
    records: answer,
  };
}
