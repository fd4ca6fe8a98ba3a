import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function ConcediiScreen() {
  return <NotAvailableYet title="Concedii" />;
}
