import { useCallback, useEffect, useRef } from 'react';
import type { SiteMachineCommandScope } from '@/services/fieldWork/machines/command';
import { consentOwner, useAuthStore } from '@/store/authStore';

/** The session token of this moment; null once the panel has closed or another worker is signed in. */
export type OwnToken = () => string | null;

export function useOwnToken({ companyId, workerId }: SiteMachineCommandScope): OwnToken {
  const isOpen = useRef(true);
  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);
  return useCallback(() => {
    const session = useAuthStore.getState();
    const owner = consentOwner(session);
    const isOwn = isOpen.current && owner.companyId === companyId && owner.workerId === workerId;
    return isOwn ? session.sessionToken : null;
  }, [companyId, workerId]);
}
