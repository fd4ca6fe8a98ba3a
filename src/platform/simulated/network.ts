/*
 * Answers with the phone's network state on request, and tells subscribers of the present state
 * and of later changes.
 */
import type { NetworkPort } from '../network/network.types';
import type { PhoneLink } from './phoneLink';

export const simulatedNetwork = (link: () => PhoneLink): NetworkPort => ({
  fetch: () => link().services.network.fetch(),
  subscribe(listener) {
    let stopped = false;
    const stop = link().onState('network', listener);
    // Waits until subscribe has returned, so the listener is not called before its caller can stop
    // it.
    Promise.resolve().then(() => {
      if (!stopped) listener(link().state.network);
    });
    return () => {
      stopped = true;
      stop();
    };
  },
});
