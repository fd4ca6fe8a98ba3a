import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function AutomationStatusScreen() {
  return <NotAvailableYet title="Stare automatizare" />;
}
