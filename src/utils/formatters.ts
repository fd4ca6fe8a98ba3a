import { getMobileLocale } from '@/i18n/copy';

/** Building a formatter takes a phone a hundred times as long as using it, and screens ask for one at every drawing. */
function keeping<Options extends object, Formatter>(create: (locale: string, options: Options) => Formatter) {
  const formatters = new Map<string, Formatter>();
  return (locale: string, options: Options): Formatter => {
    const fields = Object.entries(options)
      .map(([name, value]) => `${name}:${value}`)
      .sort();
    const key = [locale, ...fields].join('|');
    const kept = formatters.get(key) ?? create(locale, options);
    formatters.set(key, kept);
    return kept;
  };
}

export const dateFormatter = keeping(
  (locale, options: Intl.DateTimeFormatOptions) => new Intl.DateTimeFormat(locale, options),
);
const numberFormatter = keeping((locale, options: Intl.NumberFormatOptions) => new Intl.NumberFormat(locale, options));

export function formatNumber(
  value: number,
  options: Intl.NumberFormatOptions = {},
  locale: string = getMobileLocale(),
): string {
  return numberFormatter(locale, options).format(value);
}

/** With exactly one decimal, "2,0". */
export function formatTenths(value: number, locale?: string): string {
  return formatNumber(value, { minimumFractionDigits: 1, maximumFractionDigits: 1 }, locale);
}
