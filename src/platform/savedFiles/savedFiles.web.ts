import { simulatedSavedFiles } from '../simulated/savedFiles';
import { phoneLink } from '../web/phoneLink';

export type * from './savedFiles.types';

export const savedFiles = simulatedSavedFiles(phoneLink);
