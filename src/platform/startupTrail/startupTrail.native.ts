import { Directory, File, Paths } from 'expo-file-system';
import { createTrail, type TrailFile } from './trailRuns';

export type * from './startupTrail.types';

/** Each file parses its address when it is made: a new one for every line would take a third of the start. */
const trailFile = (file: File): TrailFile => ({
  name: file.name,
  read: () => file.textSync(),
  write: (text) => file.write(text),
  append: (text) => file.write(text, { append: true }),
  remove: () => file.delete(),
});

export const startupTrail = createTrail(() => {
  const folder = new Directory(Paths.document, 'startup-trail');
  folder.create({ intermediates: true, idempotent: true });
  return {
    files: () => folder.list().flatMap((entry) => (entry instanceof File ? trailFile(entry) : [])),
    newFile: (name) => trailFile(new File(folder, name)),
  };
});
