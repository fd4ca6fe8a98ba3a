import { phoneLink } from '../node/phoneLink';
import { simulatedLinks } from '../simulated/links';

export type * from './links.types';

export const links = simulatedLinks(phoneLink);
