import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function UtilajeScreen() {
  return <NotAvailableYet title="Utilaje" />;
}
