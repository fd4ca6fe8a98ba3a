import { createKeyValueEntries } from '../node/keyValueEntries';
import { phonePath } from '../node/phoneFolder';
import { ownStorageFaults } from '../node/storageFaults';
import { withSerialUpdates } from '../serialUpdates';
import type { KeyValueStore } from './keyValue.types';
import { withLongTexts } from './longTexts';
import { withSealedTexts } from './sealedTexts';

export type * from './keyValue.types';

export const createKeyValueStore = (folder: () => string, faults = ownStorageFaults): KeyValueStore =>
  withSealedTexts(withLongTexts(withSerialUpdates(createKeyValueEntries(folder, faults))));

export const keyValue = createKeyValueStore(() => phonePath('keyValue'));
