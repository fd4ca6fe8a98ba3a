import { phoneLink } from '../node/phoneLink';
import { simulatedPermissions } from '../simulated/permissions';

export type * from './permissions.types';

export const permissions = simulatedPermissions(phoneLink);
