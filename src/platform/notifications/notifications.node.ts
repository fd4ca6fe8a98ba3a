import { phoneLink } from '../node/phoneLink';
import { simulatedNotifications } from '../simulated/notifications';

export type * from './notifications.types';

export const notifications = simulatedNotifications(phoneLink);
