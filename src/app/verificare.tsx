import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function VerificareScreen() {
  return <NotAvailableYet title="Verificare lucrări" />;
}
