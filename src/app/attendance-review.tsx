import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function AttendanceReviewScreen() {
  return <NotAvailableYet title="Verificare pontaj" />;
}
