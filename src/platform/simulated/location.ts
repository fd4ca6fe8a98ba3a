import type { LocationPort } from '../location.types';
import type { PhoneLink } from './phoneLink';

export const simulatedLocation = (link: () => PhoneLink): LocationPort => ({
  current: (options) => link().services.location.current(options),
  lastKnown: () => link().services.location.lastKnown(),
  async watch(options, listener) {
    const { services, on } = { services: link().services.location, on: link().on.bind(link()) };
    let watch: number | null = null;
    const early: { watch: number }[] = [];
    const stop = on('position', (event) => {
      if (watch === null) early.push(event);
      else if (event.watch === watch) listener(event.position);
    });
    watch = await services.watch(options).catch((error: unknown) => {
      stop();
      throw error;
    });
    return {
      remove() {
        stop();
        services.unwatch(watch as number).catch(() => undefined);
      },
    };
  },
});
