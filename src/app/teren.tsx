import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function TerenScreen() {
  return <NotAvailableYet title="Plan de lucru" />;
}
