import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function QaRoute() {
  return <NotAvailableYet title="QA" />;
}
