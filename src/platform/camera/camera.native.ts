import type * as ImagePicker from 'expo-image-picker';
import { files } from '../files/files.native';
import type { PhoneCamera } from './camera.types';
import { withSealedPhotos } from './sealedPhotos';

export type * from './camera.types';

// Not every build has the library's native half, without which it does not even load.
const picker = () => require('expo-image-picker') as typeof ImagePicker;

const STILL_IMAGES: ImagePicker.ImagePickerOptions = { mediaTypes: ['images'], allowsEditing: false, base64: false };

const phoneCamera: PhoneCamera = {
  async takePhoto({ quality, side = 'back', exif = false }) {
    const { CameraType, launchCameraAsync } = picker();
    const { assets } = await launchCameraAsync({ ...STILL_IMAGES, exif, quality, cameraType: CameraType[side] });
    const [photo] = assets ?? [];
    if (!photo) return null;
    const { uri, width, height } = photo;
    return { uri, width, height, mimeType: photo.mimeType ?? null, exif: photo.exif ?? null };
  },
  async pickPhotos({ quality, limit }) {
    const { assets } = await picker().launchImageLibraryAsync({
      ...STILL_IMAGES,
      exif: false,
      quality,
      allowsMultipleSelection: limit > 1,
      selectionLimit: limit,
    });
    // The pickers of older phones know no limit.
    return (assets ?? []).slice(0, limit).map(({ uri }) => uri);
  },
};

export const camera = withSealedPhotos(phoneCamera, files);
