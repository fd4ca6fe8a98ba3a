/*
 * Passes questions about the position to the phone, and picks from its position events those that
 * carry the watch's own number.
 */
import type { LocationPort, Position } from '../location/location.types';
import type { PhoneLink } from './phoneLink';

export const simulatedLocation = (link: () => PhoneLink): LocationPort => ({
  current: (options) => link().services.location.current(options),
  lastKnown: () => link().services.location.lastKnown(),
  providers: () => link().services.location.providers(),
  async watch(options, listener) {
    const { location } = link().services;
    let own: number | null = null;
    const early: { watch: number; position: Position }[] = [];
    const hear = (event: { watch: number; position: Position }) => {
      // An event can arrive before the answer that tells this watch its number. It waits in early
      // and is sorted once own is set; without that, the first positions would be lost.
      if (own === null) early.push(event);
      else if (event.watch === own) listener(event.position);
    };
    const stop = link().on('position', hear);
    try {
      own = await location.watch(options);
    } catch (error) {
      // Without a watch nobody receives a remove to call, so the listener must go here.
      stop();
      throw error;
    }
    const watch = own;
    early.forEach(hear);
    return {
      remove() {
        stop();
        location.unwatch(watch).catch(() => undefined);
      },
    };
  },
});
