import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function MaterialeScreen() {
  return <NotAvailableYet title="Materiale" />;
}
