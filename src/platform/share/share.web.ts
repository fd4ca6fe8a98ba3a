import { simulatedShare } from '../simulated/share';
import { phoneLink } from '../web/phoneLink';

export type * from './share.types';

export const share = simulatedShare(phoneLink);
