import type { NfcTag } from '@/platform/nfc/nfc.types';
import type { PhoneServices } from '@/platform/simulated/protocol';
import type { Keep } from './parts';
import type { SimulatedTime } from './time';

export type NfcHardware = 'absent' | 'off' | 'on';

/** The library switches the reader off so long after a request has ended: sooner, Android would open the card itself. */
const LETTING_GO_MS = 1_000;

/** The card reader on the phone's back. A card that nobody has asked for goes unnoticed. */
export function createNfc(keep: Keep, time: SimulatedTime, openSettings: (action: string) => void) {
  const hardware = keep<NfcHardware>('nfc', 'on');
  let request: { resolve(tag: NfcTag): void; reject(error: Error): void } | null = null;
  let isReaderOn = false;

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
        isReaderOn = true;
      }),
    async cancelRequest() {
      cancel();
      if (!isReaderOn) return;
      await new Promise<void>((letGo) => time.setTimeout(letGo, LETTING_GO_MS));
      // Also under a request that came meanwhile, which then waits in vain.
      isReaderOn = false;
    },
    openSettings: async () => openSettings('android.settings.NFC_SETTINGS'),
  };
  return {
    service,
    applicationEnded() {
      cancel();
      isReaderOn = false;
    },
    control: {
      state: () => ({ hardware: hardware.value, isWaiting: request !== null, isReaderOn }),
      set: (next: NfcHardware) => hardware.set(next),
      /** Answers whether the card was read. Android names it in capitals. */
      hold(uid: string | null): boolean {
        if (hardware.value !== 'on' || !isReaderOn || !request) return false;
        request.resolve({ id: uid?.toUpperCase() ?? null, technologies: ['android.nfc.tech.NfcA'] });
        request = null;
        return true;
      },
    },
  };
}
