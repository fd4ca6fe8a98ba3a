import { phoneLink } from '../web/phoneLink';
import type { StartupTrail } from './startupTrail.types';

export type * from './startupTrail.types';

const trail = () => phoneLink().services.startupTrail;

export const startupTrail: StartupTrail = {
  append: (line) => void trail().append(line),
  previousRuns: () => phoneLink().state.startupTrail,
  beginRun: () => void trail().beginRun(),
};
