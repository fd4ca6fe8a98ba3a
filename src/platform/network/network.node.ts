import { phoneLink } from '../node/phoneLink';
import { simulatedNetwork } from '../simulated/network';

export type * from './network.types';

export const network = simulatedNetwork(phoneLink);
