import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function DebugScreen() {
  return <NotAvailableYet title="Diagnostic" />;
}
