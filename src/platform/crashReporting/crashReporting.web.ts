import { clock } from '../clock/clock.web';
import { simulatedCrashReporting } from '../simulated/crashReporting';
import { phoneLink } from '../web/phoneLink';

export type * from './crashReporting.types';

export const crashReporting = simulatedCrashReporting(phoneLink, clock.now);
