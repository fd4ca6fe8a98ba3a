import { decimalOf } from '../tasks/workHours';
import { MOST_HOURS, MOST_LITRES } from './command';

/** A machine's hours and fuel as they were typed. Null when an amount is given that cannot be. */
export function usageAmounts(hours: string, litres: string): { hoursUsed?: number; fuelUsed?: number } | null {
  const [hoursUsed, fuelUsed] = [hours, litres].map((text) => (text.trim() ? decimalOf(text) : undefined));
  const fits = (amount: number | undefined, most: number) => amount === undefined || (amount > 0 && amount <= most);
  return fits(hoursUsed, MOST_HOURS) && fits(fuelUsed, MOST_LITRES) ? { hoursUsed, fuelUsed } : null;
}
