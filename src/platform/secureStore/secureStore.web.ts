import { phoneLink } from '../web/phoneLink';
import type { SecureStore } from './secureStore.types';

export type * from './secureStore.types';

const store = () => phoneLink().services.secureStore;

export const secureStore: SecureStore = {
  getItem: (key, options) => store().getItem(key, options),
  setItem: (key, value, options) => store().setItem(key, value, options),
  deleteItem: (key, options) => store().deleteItem(key, options),
};
