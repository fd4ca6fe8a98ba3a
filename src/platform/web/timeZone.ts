/*
 * Makes a page's Date and Intl answer in Romania's time. Getters read the UTC fields of a shifted
 * copy of the date, and setters change such a copy and turn the result back into a real instant.
 * The stored time value itself is never shifted.
 */
import { instantOfWallClock, ROMANIA_TIME_ZONE, wallClockAsUtc } from '@/utils/romaniaDay';

const FIELDS = ['FullYear', 'Month', 'Date', 'Hours', 'Minutes', 'Seconds'] as const;
const WORDINGS = ['toLocaleString', 'toLocaleDateString', 'toLocaleTimeString'] as const;

type Locales = string | string[] | undefined;

/**
 * A zone the caller names wins; only a missing one is filled in.
 */
const inRomania = (options?: Intl.DateTimeFormatOptions) => ({
  ...options,
  timeZone: options?.timeZone ?? ROMANIA_TIME_ZONE,
});

const instantOf = (shown: number) => instantOfWallClock(shown, ROMANIA_TIME_ZONE);

/**
 * The simulated phone is set to Romania's time, wherever the computer stands. A page cannot choose its zone, so what
 * `Date` and `Intl` say of local time is replaced. A date text without an offset is still read in the computer's zone.
 */
export function setPageToRomaniaTime(page: Pick<typeof globalThis, 'Date' | 'Intl'>): void {
  const { Date: PageDate, Intl: PageIntl } = page;
  const dates = PageDate.prototype;
  // 21:30Z on 29 March 2026 becomes a date whose UTC fields read 00:30 on the 30th.
  const shownAt = (date: Date) => new PageDate(wallClockAsUtc(date.getTime(), ROMANIA_TIME_ZONE));

  // Day is added here only, since Date has no setter for it.
  for (const field of [...FIELDS, 'Day'] as const) {
    dates[`get${field}`] = function () {
      return shownAt(this)[`getUTC${field}`]();
    };
  }
  for (const field of FIELDS) {
    dates[`set${field}`] = function (...parts: number[]) {
      return this.setTime(instantOf(Reflect.apply(dates[`setUTC${field}`], shownAt(this), parts)));
    };
  }
  for (const wording of WORDINGS) {
    // Taken before the replacement, which would otherwise call itself.
    const word = dates[wording];
    dates[wording] = function (locales?: Locales, options?: Intl.DateTimeFormatOptions) {
      return Reflect.apply(word, this, [locales, inRomania(options)]);
    };
  }
  dates.getTimezoneOffset = function () {
    return (this.getTime() - shownAt(this).getTime()) / 60_000;
  };
  // "Mon, 30 Mar 2026 00:30:00 GMT" becomes "Mon Mar 30 2026".
  dates.toDateString = function () {
    return shownAt(this)
      .toUTCString()
      .replace(/^(\w+), (\d+) (\w+) (\S+).*/, '$1 $3 $2 $4');
  };

  // Two or more parts are a wall clock reading; a single value or none passes through unchanged.
  page.Date = new Proxy(PageDate, {
    construct: (target, parts, kind) =>
      Reflect.construct(target, parts.length > 1 ? [instantOf(Reflect.apply(target.UTC, target, parts))] : parts, kind),
  });
  PageIntl.DateTimeFormat = new Proxy(PageIntl.DateTimeFormat, {
    construct: (Format, [locales, options]) => new Format(locales, inRomania(options)),
    apply: (Format, _, [locales, options]) => new Format(locales, inRomania(options)),
  });
}
