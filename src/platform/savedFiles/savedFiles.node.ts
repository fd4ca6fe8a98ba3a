import { phoneLink } from '../node/phoneLink';
import { simulatedSavedFiles } from '../simulated/savedFiles';

export type * from './savedFiles.types';

export const savedFiles = simulatedSavedFiles(phoneLink);
