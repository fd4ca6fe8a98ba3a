import { withSerialUpdates } from '../serialUpdates';
import { phoneLink } from '../web/phoneLink';
import type { KeyValueStore } from './keyValue.types';
import { withLongTexts } from './longTexts';

export type * from './keyValue.types';

const store = () => phoneLink().services.keyValue;

export const keyValue: KeyValueStore = withLongTexts(
  withSerialUpdates({
    getItem: (key) => store().getItem(key),
    setItem: (key, value) => store().setItem(key, value),
    removeItem: (key) => store().removeItem(key),
    multiRemove: (keys) => store().multiRemove(keys),
    getAllKeys: () => store().getAllKeys(),
  }),
);
