import type * as Library from 'react-native-nfc-manager';
import type { NfcPort } from './nfc.types';

export type * from './nfc.types';

export const nfc: NfcPort = {
  async loadReader() {
    const { default: manager, NfcTech } = require('react-native-nfc-manager') as typeof Library;
    const { Ndef, NfcA, NfcB, NfcF, NfcV, IsoDep, MifareClassic, MifareUltralight } = NfcTech;
    return {
      isSupported: () => manager.isSupported(),
      start: () => manager.start(),
      isEnabled: () => manager.isEnabled(),
      async requestTag() {
        await manager.requestTechnology([Ndef, NfcA, NfcB, NfcF, NfcV, IsoDep, MifareClassic, MifareUltralight]);
        const tag = await manager.getTag();
        return tag && { id: tag.id ?? null, technologies: tag.techTypes ?? [] };
      },
      cancelRequest: () => manager.cancelTechnologyRequest(),
      openSettings: async () => void (await manager.goToNfcSetting()),
    };
  },
};
