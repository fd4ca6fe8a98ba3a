import { LONGEST_DAY_MS } from '@/database/offlineV2/sameVisit';
import { asked, hours, ordersOf, play, textOf, timeOf, withoutEnd } from '../../testing/witnesses';
import { LONGEST_SHIFT_MS } from './schedule';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const SOON_MS = 5 * MINUTE;
/** He is sure of his PIN, and types it once more all the same. */
const DOUBT_MS = 10 * MINUTE;
const NEAR_MS = 15 * MINUTE;

const DAYS = ['Mon', 'Tue'];
const ERRAND = 'a phone that stays at the site, and an errand of minutes in place of lunch';
const REPLACED = 'a phone that breaks at noon, and a new one';
const backAtOf = ({ phone }: Story) => (phone === ERRAND ? '12:11' : '12:30');
const pinsOf = (story: Story) =>
  DAYS.flatMap((day) =>
    ['07:00', '12:00', backAtOf(story), '16:00'].map((time, place) => ({
      day,
      at: timeOf(`${day} ${time}`),
      leaves: place % 2 > 0,
    })),
  );
const NEXT_MORNING = { day: 'Wed', at: timeOf('Wed 07:00'), leaves: false };

/** At which of them he types each PIN of a day. */
const KIOSKS: Record<string, string[]> = {
  'one kiosk': ['kiosk', 'kiosk', 'kiosk', 'kiosk'],
  'a second kiosk at the way out': ['kiosk', 'gate', 'kiosk', 'gate'],
  'a second kiosk in the evening': ['kiosk', 'kiosk', 'kiosk', 'gate'],
};
/** When his own comes and leaves. */
const PHONES: Record<string, string[]> = {
  'no phone': [],
  'a phone that stays at the site': ['07:02', '16:03'],
  'a phone that stays at the site, and saw him queue at the gate': ['06:54', '16:03'],
  'a phone, and lunch at home': ['07:02', '12:01', '12:29', '16:03'],
  'a phone that sees him stay after his last PIN': ['07:02', '16:25'],
  [ERRAND]: ['07:02', '16:03'],
  [REPLACED]: ['07:02', '16:03'],
};
const SLIPS = ['forgets a PIN', 'types a PIN twice', 'mistypes a PIN'] as const;

/** What a kiosk tells of one worker. He answers its questions by what he is about to do. */
class Kiosk {
  readonly told: string[] = [];
  private cameAt: number | null = null;
  private leftAt = 0;

  constructor(private readonly name: string) {}

  /** Whether it has understood him. */
  type(at: number, leaves: boolean): boolean {
    const hereMs = this.cameAt === null ? 0 : at - this.cameAt;
    if (hereMs > LONGEST_SHIFT_MS) this.endDay();
    if (this.cameAt === null) {
      const isAskedIfBack = at - this.leftAt <= SOON_MS;
      if (!isAskedIfBack || !leaves) this.tell('came', at);
      // After a forgotten departure it asks whether he is leaving.
      if (hereMs > 0 && leaves) this.tell('left', at);
    } else if (hereMs > SOON_MS || leaves) {
      this.tell('left', at);
      if (hereMs > LONGEST_DAY_MS && !leaves) this.tell('came', at);
    }
    return (this.cameAt === null) === leaves;
  }

  /** Its core gives him up. */
  endDay(): void {
    if (this.cameAt !== null) this.tell('lost', this.cameAt + LONGEST_SHIFT_MS);
  }

  private tell(what: 'came' | 'left' | 'lost', at: number): void {
    this.told.push(`${this.name} ${what} ${textOf(at)}`);
    this.cameAt = what === 'came' ? at : null;
    if (what === 'left') this.leftAt = at;
  }
}

interface Story {
  kiosks: string;
  phone: string;
  /** He types his PIN again where the kiosk takes him to do the contrary. */
  heeds: boolean;
  slip?: { what: (typeof SLIPS)[number]; pin: number };
}

function timesOf({ slip }: Story, pin: number, at: number): number[] {
  if (slip?.pin !== pin) return [at];
  if (slip.what === 'forgets a PIN') return [];
  return slip.what === 'types a PIN twice' ? [at, at + DOUBT_MS] : [at + MINUTE];
}

function tellersOf(story: Story): string[][] {
  const places = KIOSKS[story.kiosks]!;
  const kiosks = new Map(places.map((name) => [name, new Kiosk(name)]));
  for (const [pin, { at: meantAt, leaves }] of [...pinsOf(story), NEXT_MORNING].entries()) {
    const kiosk = kiosks.get(places[pin % places.length]!)!;
    for (const at of timesOf(story, pin, meantAt))
      if (!kiosk.type(at, leaves) && story.heeds) kiosk.type(at + MINUTE, leaves);
  }
  for (const kiosk of kiosks.values()) kiosk.endDay();
  const byPhone = DAYS.flatMap((day) =>
    PHONES[story.phone]!.map((time, place) => `phone ${place % 2 > 0 ? 'left' : 'came'} ${day} ${time}`),
  );
  const byNewPhone = story.phone === REPLACED ? byPhone.splice(1).map((row) => row.replace('phone', 'new')) : [];
  if (byNewPhone.length > 0) byNewPhone.unshift('new came Mon 12:31');
  return [...[...kiosks.values()].map(({ told }) => told), byPhone, byNewPhone].filter((told) => told.length > 0);
}

const timeOfRow = (row: string) => timeOf(row.split(' ').slice(2).join(' '));

let drawn = 1;
const draw = (below: number) => {
  drawn = (drawn * 48_271) % 2_147_483_647;
  return drawn % below;
};

/** Each tells in its own order, and they one between the other. */
function mixed(tellers: string[][]): string[] {
  const waiting = tellers.filter((told) => told.length > 0);
  if (waiting.length === 0) return [];
  const next = waiting[draw(waiting.length)]!;
  return [next[0]!, ...mixed(waiting.map((told) => (told === next ? told.slice(1) : told)))];
}

/** As it happens, with each of them silent until the others have told everything, and in a drawn one of all other orders. */
function arrivalsOf(tellers: string[][]): string[][] {
  const names = tellers.map(([first]) => first!);
  const late = ordersOf(names).map((order) => order.flatMap((name) => tellers[names.indexOf(name)]!));
  return [tellers.flat().sort((one, other) => timeOfRow(one) - timeOfRow(other)), ...late, mixed(tellers)];
}

/** What the office has made of it that he did not do, and of which it asks nobody. */
function faultsOf(story: Story): string[] {
  const { phone, slip } = story;
  const paid = hours().map((text) => text.split('-').map(timeOf) as [number, number]);
  const unclear = [...asked().map((text) => timeOf(text.split('-')[0]!)), ...withoutEnd().map(({ from }) => from)];
  return DAYS.flatMap((day) => {
    const from = timeOf(`${day} 07:00`);
    const until = Math.max(timeOf(`${day} 16:00`), timeOf(`${day} ${PHONES[phone]!.at(-1) ?? '16:00'}`));
    const isOfDay = (at: number) => at > from - 7 * HOUR && at < from + 17 * HOUR;
    const ofDay = paid.filter(([came]) => isOfDay(came));
    const paidMs = ofDay.reduce((sum, [came, left]) => sum + left - came, 0);
    const workedMs = until - from - (timeOf(backAtOf(story)) - timeOf('12:00'));
    const isAsked = unclear.some(isOfDay);
    const isSlipDay = slip !== undefined && pinsOf(story)[slip.pin]!.day === day;
    return [
      ofDay.some(([came, left]) => came < from - NEAR_MS || left > until + NEAR_MS) && `${day}: hours at home`,
      !isAsked && paidMs < workedMs - NEAR_MS && `${day}: hours are lost`,
      !isSlipDay && paidMs > workedMs + NEAR_MS && `${day}: lunch is paid that he has told`,
      isAsked && (!isSlipDay || phone !== 'no phone') && `${day}: a person is asked for nothing`,
    ].filter((fault) => fault !== false);
  });
}

const stories = Object.keys(KIOSKS).flatMap((kiosks) =>
  Object.keys(PHONES).flatMap((phone) => [true, false].map((heeds): Story => ({ kiosks, phone, heeds }))),
);

test.each(stories)('one slip at the gate costs nobody an hour: $kiosks, $phone, heeds it: $heeds', (story) => {
  const slips = SLIPS.flatMap((what) => pinsOf(story).map((_, pin) => ({ what, pin })));
  for (const slip of [undefined, ...slips]) {
    for (const told of arrivalsOf(tellersOf({ ...story, slip }))) {
      play(told);
      expect({ slip, told, hours: hours(), faults: faultsOf({ ...story, slip }) }).toMatchObject({ faults: [] });
    }
  }
});
