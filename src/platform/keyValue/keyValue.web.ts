import { withSerialUpdates } from '../serialUpdates';
import { phoneLink } from '../web/phoneLink';
import type { KeyValueStore } from './keyValue.types';
import { withLongTexts } from './longTexts';
import { withSealedTexts } from './sealedTexts';

export type * from './keyValue.types';

const store = () => phoneLink().services.keyValue;

export const keyValue: KeyValueStore = withSealedTexts(
  withLongTexts(
    withSerialUpdates({
      getItem: (key) => store().getItem(key),
      setItem: (key, value) => store().setItem(key, value),
      removeItem: (key) => store().removeItem(key),
      multiRemove: (keys) => store().multiRemove(keys),
      getAllKeys: () => store().getAllKeys(),
    }),
  ),
);
