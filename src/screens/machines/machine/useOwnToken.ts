import { useCallback, useEffect, useRef } from 'react';
import type { SiteMachineCommandScope } from '@/services/fieldWork/machines/command';
import { captureSession, isSignedIn } from '@/store/signedIn';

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
  return useCallback(
    () => (isOpen.current && isSignedIn({ companyId, workerId }) ? captureSession().token() : null),
    [companyId, workerId],
  );
}
