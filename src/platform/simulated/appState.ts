/*
 * Asks for the link only when a member is called, not when the port is built.
 */
import type { AppStatePort } from '../appState/appState.types';
import type { PhoneLink } from './phoneLink';

export const simulatedAppState = (link: () => PhoneLink): AppStatePort => ({
  current: () => link().state.appState,
  subscribe: (listener) => link().onState('appState', listener),
});
