import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function PrivacyScreen() {
  return <NotAvailableYet title="Confidențialitate" />;
}
