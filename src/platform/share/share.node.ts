import { phoneLink } from '../node/phoneLink';
import { simulatedShare } from '../simulated/share';

export type * from './share.types';

export const share = simulatedShare(phoneLink);
