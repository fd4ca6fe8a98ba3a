/*
 * Writes the trail without waiting and swallows rejected calls, so they never reach the caller;
 * earlier runs are read from the link's state.
 */
import type { StartupTrail } from '../startupTrail.types';
import type { PhoneLink } from './phoneLink';

export const simulatedStartupTrail = (link: () => PhoneLink): StartupTrail => ({
  append(line) {
    link()
      .services.records.trail(line)
      .catch(() => undefined);
  },
  previousRuns: () => link().state.startupTrail,
  beginRun() {
    link()
      .services.records.beginTrailRun()
      .catch(() => undefined);
  },
});
