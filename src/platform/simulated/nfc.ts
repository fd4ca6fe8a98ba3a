/*
 * Gives out a reader whose methods each ask the phone's NFC service. Loading it asks the phone
 * nothing; the first method call does.
 */
import type { NfcPort } from '../nfc/nfc.types';
import type { PhoneLink } from './phoneLink';

export const simulatedNfc = (link: () => PhoneLink): NfcPort => ({
  loadReader: async () => ({
    isSupported: () => link().services.nfc.isSupported(),
    start: () => link().services.nfc.start(),
    isEnabled: () => link().services.nfc.isEnabled(),
    requestTag: () => link().services.nfc.requestTag(),
    cancelRequest: () => link().services.nfc.cancelRequest(),
    openSettings: () => link().services.nfc.openSettings(),
  }),
});
