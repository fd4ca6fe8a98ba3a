/*
 * Supplies a navigation context that holds undefined unless a provider overrides it.
 */
import { createContext } from 'react';

export const NavigationContext = createContext<undefined>(undefined);
