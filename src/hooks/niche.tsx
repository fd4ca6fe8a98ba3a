import type { ReactNode } from 'react';
import { getNicheTerms } from '@/i18n/niche';
import { useAuthStore } from '@/store/authStore';
import { useLiveQuery } from './useLiveQuery';
import { Niche } from './useNiche';

/** Serves the vocabulary of the worker's industry. The backend tells it only to sessions without a token. */
export function NicheProvider({ children }: { children: ReactNode }) {
  const isAsked = useAuthStore(({ isAuthenticated, sessionToken }) => isAuthenticated && !sessionToken);
  const { answer } = useLiveQuery<{ businessNiche?: string } | null>(
    'mobileConfig:getPontajConfigForWorker',
    isAsked ? {} : null,
  );
  return <Niche value={getNicheTerms(answer?.businessNiche)}>{children}</Niche>;
}
