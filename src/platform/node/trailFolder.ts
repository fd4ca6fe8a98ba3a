import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { createTrail } from '../startupTrail/trailRuns';
import { writeFileAtomically } from './atomicWrite';

export const createTrailFolder = (folder: () => string) =>
  createTrail({
    names() {
      mkdirSync(folder(), { recursive: true });
      return readdirSync(folder());
    },
    read: (name) => readFileSync(join(folder(), name), 'utf8'),
    write: (name, text) => writeFileAtomically(join(folder(), name), text),
    append: (name, text) => appendFileSync(join(folder(), name), text),
    remove: (name) => rmSync(join(folder(), name)),
  });
