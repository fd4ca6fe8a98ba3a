import { AppState } from 'react-native';
import type { AppStateName, AppStatePort } from './appState.types';

export type * from './appState.types';

/** The phone knows further words for moments in which there is no screen yet. */
const nameOf = (state: string | null): AppStateName =>
  state === 'active' || state === 'inactive' ? state : 'background';

export const appState: AppStatePort = {
  current: () => nameOf(AppState.currentState),
  subscribe(listener) {
    const subscription = AppState.addEventListener('change', (state) => listener(nameOf(state)));
    return () => subscription.remove();
  },
};
