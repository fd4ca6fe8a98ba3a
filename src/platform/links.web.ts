import { simulatedLinks } from './simulated/links';
import { phoneLink } from './web/phoneLink';

export type * from './links.types';

export const links = simulatedLinks(phoneLink);
