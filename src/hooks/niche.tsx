import { createContext, type ReactNode, useContext } from 'react';
import { CONSTRUCTII, getNicheTerms, type NicheTerms } from '@/i18n/niche';
import { useAuthStore } from '@/store/authStore';
import { useLiveQuery } from './useLiveQuery';

const Niche = createContext<NicheTerms>(CONSTRUCTII);

/** The vocabulary of the worker's industry; that of construction until another one is known. */
export function useNiche(): NicheTerms {
  return useContext(Niche);
}

/** Serves the vocabulary of the worker's industry. The backend tells it only to sessions without a token. */
export function NicheProvider({ children }: { children: ReactNode }) {
  const isAsked = useAuthStore(({ isAuthenticated, sessionToken }) => isAuthenticated && !sessionToken);
  const { answer } = useLiveQuery<{ businessNiche?: string } | null>(
    'mobileConfig:getPontajConfigForWorker',
    isAsked ? {} : null,
  );
  return <Niche value={getNicheTerms(answer?.businessNiche)}>{children}</Niche>;
}
