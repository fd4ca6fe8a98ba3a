import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function Siguranta() {
  return <NotAvailableYet title="Siguranță" />;
}
