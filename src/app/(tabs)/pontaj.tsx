import { NotAvailableYet } from '../../components/NotAvailableYet';

export default function PontajScreen() {
  return <NotAvailableYet title="Pontaj" />;
}
