import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function ReplayScreen() {
  return <NotAvailableYet title="Redare activitate" />;
}
