/*
 * Asks the phone for the present screen reader setting, while later changes come as link events.
 */
import type { ScreenReaderPort } from '../screenReader/screenReader.types';
import type { PhoneLink } from './phoneLink';

export const simulatedScreenReader = (link: () => PhoneLink): ScreenReaderPort => ({
  isOn: () => link().services.screenReader.isOn(),
  subscribe: (listener) => link().on('screenReaderChanged', listener),
});
