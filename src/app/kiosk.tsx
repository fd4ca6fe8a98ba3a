import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function KioskScreen() {
  return <NotAvailableYet title="Pontaj la punct fix" />;
}
