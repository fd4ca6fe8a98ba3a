import { clock } from '../clock/clock.node';
import { phoneLink } from '../node/phoneLink';
import { simulatedCrashReporting } from '../simulated/crashReporting';

export type * from './crashReporting.types';

export const crashReporting = simulatedCrashReporting(phoneLink, clock.now);
