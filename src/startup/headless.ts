/*
 * Runs the entry first, then starts the effects without screens.
 */
import './entry';
import { startWithoutScreens } from './effects/withoutScreens';

startWithoutScreens();
