import type { NfcTag } from '@/platform/nfc/nfc.types';
import type { PhoneServices } from '@/platform/simulated/protocol';
import type { Keep } from './parts';

export type NfcHardware = 'absent' | 'off' | 'on';

/** The card reader on the phone's back. A card that nobody has asked for goes unnoticed. */
export function createNfc(keep: Keep, openSettings: (action: string) => void) {
  const hardware = keep<NfcHardware>('nfc', 'on');
  let request: { resolve(tag: NfcTag): void; reject(error: Error): void } | null = null;

  const cancel = () => {
    request?.reject(new Error('cancelled'));
    request = null;
  };
  const service: PhoneServices['nfc'] = {
    isSupported: async () => hardware.value !== 'absent',
    async start() {
      if (hardware.value === 'absent') throw new Error('no nfc support');
    },
    isEnabled: async () => hardware.value === 'on',
    requestTag: () =>
      new Promise((resolve, reject) => {
        if (request) reject(new Error('You can only issue one request at a time'));
        else request = { resolve, reject };
      }),
    cancelRequest: async () => cancel(),
    openSettings: async () => openSettings('android.settings.NFC_SETTINGS'),
  };
  return {
    service,
    applicationEnded: cancel,
    control: {
      state: () => ({ hardware: hardware.value, isWaiting: request !== null }),
      set: (next: NfcHardware) => hardware.set(next),
      /** Answers whether the card was read. Android names it in capitals. */
      hold(uid: string | null): boolean {
        if (hardware.value !== 'on' || !request) return false;
        request.resolve({ id: uid?.toUpperCase() ?? null, technologies: ['android.nfc.tech.NfcA'] });
        request = null;
        return true;
      },
    },
  };
}
