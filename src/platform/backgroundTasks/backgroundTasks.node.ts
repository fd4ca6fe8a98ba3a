import { phoneLink } from '../node/phoneLink';
import { simulatedBackgroundTasks } from '../simulated/backgroundTasks';

export type * from './backgroundTasks.types';

export const backgroundTasks = simulatedBackgroundTasks(phoneLink);
