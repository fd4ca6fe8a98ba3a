import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { NOTICE_KINDS } from '@/services/notifications/kinds';

/** Where notices are made, and their taps understood. */
const PLACES = ['services/notifications', 'services/attendanceMode/pontajModeService', 'utils/notifications'];
const NAME = /'([a-z]+(?:_[a-z]+)+:?)'/g;

const textsOf = (place: string) => {
  const folder = join(__dirname, '../../src', place);
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  return files.filter((file) => /(?<!\.test)\.ts$/.test(file)).map((file) => readFileSync(join(folder, file), 'utf8'));
};

/** Every type of notice that the code names there, among other names. */
const TYPES = [
  ...new Set([
    ...Object.keys(NOTICE_KINDS),
    ...PLACES.flatMap(textsOf).flatMap((text) => [...text.matchAll(NAME)].map(([, type]) => type!)),
  ]),
];

/** What a push or a notice of each type may carry: a subject, or an item of its reader's feed. */
export const NOTICES = TYPES.flatMap((type): Record<string, string>[] => [
  { type, subjectType: 'task', subjectId: 'any' },
  { type, notifType: type, notificationId: type, route: '/ore' },
]);
