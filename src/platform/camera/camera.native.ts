import type * as ImagePicker from 'expo-image-picker';
import type { CameraPort } from './camera.types';

export type * from './camera.types';

export const camera: CameraPort = {
  async takePhoto({ quality, side = 'back' }) {
    // Not every build has the library's native half, without which it does not even load.
    const { CameraType, launchCameraAsync } = require('expo-image-picker') as typeof ImagePicker;
    const { assets } = await launchCameraAsync({
      mediaTypes: ['images'],
      allowsEditing: false,
      base64: false,
      exif: true,
      quality,
      cameraType: CameraType[side],
    });
    const [photo] = assets ?? [];
    if (!photo) return null;
    const { uri, width, height, exif } = photo;
    return { uri, width, height, exif: exif ?? null };
  },
};
