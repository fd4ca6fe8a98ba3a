import { Directory, File, Paths } from 'expo-file-system';
import { createTrail } from './trailRuns';

export type * from './startupTrail.types';

const folder = () => new Directory(Paths.document, 'startup-trail');

export const startupTrail = createTrail({
  names() {
    folder().create({ intermediates: true, idempotent: true });
    return folder()
      .list()
      .map(({ name }) => name);
  },
  read: (name) => new File(folder(), name).textSync(),
  write: (name, text) => new File(folder(), name).write(text),
  append: (name, text) => new File(folder(), name).write(text, { append: true }),
  remove: (name) => new File(folder(), name).delete(),
});
