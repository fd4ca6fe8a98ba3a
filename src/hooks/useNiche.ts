import { createContext, useContext } from 'react';
import { CONSTRUCTII, type NicheTerms } from '@/i18n/niche';

export const Niche = createContext<NicheTerms>(CONSTRUCTII);

/** The vocabulary of the worker's industry; that of construction until another one is known. */
export function useNiche(): NicheTerms {
  return useContext(Niche);
}
