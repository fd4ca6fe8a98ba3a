import { simulatedAppState } from '../simulated/appState';
import { phoneLink } from '../web/phoneLink';

export type * from './appState.types';

export const appState = simulatedAppState(phoneLink);
