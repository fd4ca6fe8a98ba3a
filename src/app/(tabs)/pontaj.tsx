import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function PontajScreen() {
  return <NotAvailableYet isMainTab title="Pontaj" />;
}
