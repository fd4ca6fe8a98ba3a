/*
 * Fills the calendar route with the placeholder for screens not available yet.
 */
import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function CalendarScreen() {
  return <NotAvailableYet title="Calendar" />;
}
