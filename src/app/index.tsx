import { NotAvailableYet } from '../components/NotAvailableYet';

export default function Index() {
  return <NotAvailableYet title="Orvanta" />;
}
