const QUANTITY = /^(\d+)(?:[.,](\d{1,3}))?$/;

/**
 * A typed quantity in thousandths, so that no fraction is ever reckoned with. Null for anything else than digits with
 * up to three decimals after a comma or a point.
 */
export function parseQuantityMilli(text: string, allowZero = false): number | null {
  const [, whole, fraction = ''] = QUANTITY.exec(text.trim()) ?? [];
  if (whole === undefined) return null;
  const milli = Number(whole + fraction.padEnd(3, '0'));
  return Number.isSafeInteger(milli) && (milli > 0 || allowZero) ? milli : null;
}

/** The empty text for what is no quantity. */
export function formatQuantityMilli(milli: number, separator = ','): string {
  if (!Number.isSafeInteger(milli) || milli < 0) return '';
  const digits = String(milli).padStart(4, '0');
  const fraction = digits.slice(-3).replace(/0+$/, '');
  return digits.slice(0, -3) + (fraction && separator + fraction);
}

export function parsePositiveQuantity(text: string, maximum = 1_000_000): number | null {
  const milli = parseQuantityMilli(text);
  return milli === null || milli / 1000 > maximum ? null : milli / 1000;
}
