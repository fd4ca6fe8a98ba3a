/*
 * Whether updates are enabled is answered at once from the link's state; checking, fetching and
 * reloading are calls to the phone.
 */
import type { UpdatesPort } from '../updates/updates.types';
import type { PhoneLink } from './phoneLink';

export const simulatedUpdates = (link: () => PhoneLink): UpdatesPort => ({
  isEnabled: () => link().state.device.update.isEnabled,
  check: () => link().services.updates.check(),
  fetch: () => link().services.updates.fetch(),
  reload: () => link().services.updates.reload(),
});
