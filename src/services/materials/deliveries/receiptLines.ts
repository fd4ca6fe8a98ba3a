import { formatQuantityMilli, parseQuantityMilli } from '@/utils/quantity';
import { amountWords } from '../amountWords';
import type { SitePurchaseOrder, SiteTransfer } from './siteDeliveries';

/** One material that a delivery brings, in thousandths of its unit: nothing is reckoned with fractions. */
export interface ReceiptLine {
  id: string;
  materialName: string;
  unit: string;
  leftMilli: number;
}

export interface ReceiptEntry {
  /** As typed. */
  text: string;
  /** More came than was ordered, and the worker says so. */
  isOverAccepted: boolean;
}

/** By line. */
export type ReceiptEntries = Readonly<Record<string, ReceiptEntry>>;

const MOST_ORDERED_MILLI = 1_000_000_000_000;

export const toMilli = (quantity: number) => Math.round(quantity * 1000);

/** As people write it, with a point where the screen is English. */
export const milliText = (milli: number, locale: string) => formatQuantityMilli(milli, locale === 'en-GB' ? '.' : ',');

/** Whoever copies what he reads into the field must not book 1.5 for "1.500". */
export const milliWords = (milli: number, unit: string, locale: string) =>
  amountWords(milli / 1000, unit, milliText(milli, locale));

export const transferLines = ({ lines }: SiteTransfer): ReceiptLine[] =>
  lines.map(({ lineId, quantityRemainingMilli, ...goods }) => ({
    id: lineId,
    materialName: goods.materialName,
    unit: goods.unit,
    leftMilli: quantityRemainingMilli,
  }));

export const orderLines = ({ lines }: SitePurchaseOrder): ReceiptLine[] =>
  lines.map(({ itemId, materialName, unit, quantityOrdered, quantityReceived }) => ({
    id: itemId,
    materialName,
    unit,
    leftMilli: Math.max(0, toMilli(quantityOrdered) - toMilli(quantityReceived)),
  }));

/** Everything that is still to come. */
export const entriesToStartWith = (lines: readonly ReceiptLine[], locale: string): ReceiptEntries =>
  Object.fromEntries(
    lines.map(({ id, leftMilli }) => [id, { text: milliText(leftMilli, locale), isOverAccepted: false }]),
  );

/** A line of which something came meanwhile has to be counted anew: what was typed may be what came. */
export function entriesAfterChange(
  before: readonly ReceiptLine[],
  lines: readonly ReceiptLine[],
  entries: ReceiptEntries,
): ReceiptEntries {
  const entryOf = ({ id, leftMilli }: ReceiptLine): ReceiptEntry => {
    const isSame = before.some((line) => line.id === id && line.leftMilli === leftMilli);
    return (isSame && entries[id]) || { text: leftMilli > 0 ? '' : '0', isOverAccepted: false };
  };
  return Object.fromEntries(lines.map((line) => [line.id, entryOf(line)]));
}

/** Zero is a quantity here, an empty field is none. */
export const enteredMilli = (entry: ReceiptEntry | undefined) => parseQuantityMilli(entry?.text ?? '', true);

const UNREADABLE = 'Scrie 0 sau o cantitate pozitivă, cu cel mult 3 zecimale.';
const TOO_MUCH = 'Cantitatea maximă este un miliard.';

/** The text to show under a field, or null. */
export function entryProblem(entry: ReceiptEntry | undefined): string | null {
  const milli = enteredMilli(entry);
  if (milli === null) return UNREADABLE;
  return milli > MOST_ORDERED_MILLI ? TOO_MUCH : null;
}

/** More than is left, and nobody said that it is so. */
export const isUnexplained = ({ id, leftMilli }: ReceiptLine, entries: ReceiptEntries) =>
  (enteredMilli(entries[id]) ?? 0) > leftMilli && !entries[id]?.isOverAccepted;

export const canReceive = (lines: readonly ReceiptLine[], entries: ReceiptEntries) =>
  lines.every((line) => entryProblem(entries[line.id]) === null && !isUnexplained(line, entries)) &&
  lines.some(({ id }) => enteredMilli(entries[id])! > 0);
