import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function TerenDetaliuScreen() {
  return <NotAvailableYet title="Detalii lucrare" />;
}
