import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function TerenProblemaScreen() {
  return <NotAvailableYet title="Raportează o problemă" />;
}
