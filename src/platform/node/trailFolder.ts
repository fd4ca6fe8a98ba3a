/*
 * Keeps the trail's files in one folder, which is made when the trail asks for its storage.
 * Existing and new files get the same kind of handle.
 */
import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { createTrail, type TrailFile } from '../startupTrail/trailRuns';
import { writeFileAtomically } from './atomicWrite';

export const createTrailFolder = (pathOf: () => string) =>
  createTrail(() => {
    const folder = pathOf();
    mkdirSync(folder, { recursive: true });
    const trailFile = (name: string): TrailFile => {
      const path = join(folder, name);
      return {
        name,
        read: () => readFileSync(path, 'utf8'),
        write: (text) => writeFileAtomically(path, text),
        append: (text) => appendFileSync(path, text),
        // Without force, removing a file that is already gone throws.
        remove: () => rmSync(path),
      };
    };
    // A new file exists on disk only after its first write or append.
    return { files: () => readdirSync(folder).map(trailFile), newFile: trailFile };
  });
