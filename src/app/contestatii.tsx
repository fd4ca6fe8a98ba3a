import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function ContestatiiScreen() {
  return <NotAvailableYet title="Contestații" />;
}
