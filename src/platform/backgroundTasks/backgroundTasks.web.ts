import { simulatedBackgroundTasks } from '../simulated/backgroundTasks';
import { phoneLink } from '../web/phoneLink';

export type * from './backgroundTasks.types';

export const backgroundTasks = simulatedBackgroundTasks(phoneLink);
