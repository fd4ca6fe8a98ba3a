import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function DailyLogScreen() {
  return <NotAvailableYet title="Jurnal zilnic" />;
}
