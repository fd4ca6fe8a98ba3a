import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function CantitatiScreen() {
  return <NotAvailableYet title="Cantități" />;
}
