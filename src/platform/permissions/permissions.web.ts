import { simulatedPermissions } from '../simulated/permissions';
import { phoneLink } from '../web/phoneLink';

export type * from './permissions.types';

export const permissions = simulatedPermissions(phoneLink);
