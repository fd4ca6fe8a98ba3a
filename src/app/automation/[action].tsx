import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function AutomationActionRouteScreen() {
  return <NotAvailableYet title="Automatizare" />;
}
