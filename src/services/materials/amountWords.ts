import { formatNumber } from '@/utils/formatters';

const PLURALS = new Map([
  ['sac', 'saci'],
  ['palet', 'paleți'],
  ['rolă', 'role'],
  ['bidon', 'bidoane'],
  ['cutie', 'cutii'],
  ['găleată', 'găleți'],
  ['bucată', 'bucăți'],
]);

/**
 * "1 sac", "2,5 saci", "20 de saci". Units are the catalogue's own words, Romanian in every language. Beside a field the
 * number is given as that writes it.
 */
export function amountWords(amount: number, unit: string, written?: string): string {
  const rounded = Math.round(amount * 1000) / 1000;
  const number = written ?? formatNumber(rounded, { maximumFractionDigits: 3 }, 'ro-RO');
  const forms = [...PLURALS].find((pair) => pair.includes(unit));
  if (!forms) return `${number} ${unit}`.trim();
  const [singular, plural] = forms;
  if (rounded === 1) return `1 ${singular}`;
  const lastTwoDigits = rounded % 100;
  const takesDe = Number.isInteger(rounded) && (lastTwoDigits >= 20 || (rounded > 0 && lastTwoDigits === 0));
  return `${number}${takesDe ? ' de ' : ' '}${plural}`;
}
