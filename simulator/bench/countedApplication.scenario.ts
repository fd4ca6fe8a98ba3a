import { phoneFolder } from '@/platform/node/phoneFolder';
import { countStorageUse } from './storageUse';

// Before the application, whose first import reads what it has stored.
countStorageUse(phoneFolder());
require('@/startup/headless');
