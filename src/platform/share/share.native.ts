import { shareAsync } from 'expo-sharing';
import { Share } from 'react-native';
import type { SharePort } from './share.types';

export type * from './share.types';

export const share: SharePort = {
  async shareText({ title, message }) {
    await Share.share({ title, message });
  },
  shareFile: ({ title, uri, mimeType }) => shareAsync(uri, { dialogTitle: title, mimeType }),
};
