import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function OreScreen() {
  return <NotAvailableYet title="Ore lucrate" />;
}
