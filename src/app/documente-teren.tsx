import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function DocumenteTerenScreen() {
  return <NotAvailableYet title="Documente de teren" />;
}
