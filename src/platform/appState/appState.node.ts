import { phoneLink } from '../node/phoneLink';
import { simulatedAppState } from '../simulated/appState';

export type * from './appState.types';

export const appState = simulatedAppState(phoneLink);
