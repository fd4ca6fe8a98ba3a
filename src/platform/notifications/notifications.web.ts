import { simulatedNotifications } from '../simulated/notifications';
import { phoneLink } from '../web/phoneLink';

export type * from './notifications.types';

export const notifications = simulatedNotifications(phoneLink);
