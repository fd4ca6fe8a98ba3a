import { simulatedNetwork } from '../simulated/network';
import { phoneLink } from '../web/phoneLink';

export type * from './network.types';

export const network = simulatedNetwork(phoneLink);
