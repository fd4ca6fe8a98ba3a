import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function UtilajSefScreen() {
  return <NotAvailableYet title="Comenzi utilaje" />;
}
