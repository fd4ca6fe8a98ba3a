/*
 * Sends each haptic effect to the phone's records as an entry that names its kind.
 */
import type { HapticsPort } from '../haptics/haptics.types';
import type { PhoneLink } from './phoneLink';
import type { HapticEntry } from './protocol';

export const simulatedHaptics = (link: () => PhoneLink): HapticsPort => {
  const record = (entry: HapticEntry) => {
    // Callers get no promise to wait for, so a failed recording has to be swallowed here.
    link()
      .services.records.haptic(entry)
      .catch(() => undefined);
  };
  return {
    impact: (style) => record({ kind: 'impact', style }),
    selection: () => record({ kind: 'selection' }),
    notification: (notice) => record({ kind: 'notification', notice }),
    vibrate: (pattern) => record({ kind: 'vibrate', pattern }),
  };
};
