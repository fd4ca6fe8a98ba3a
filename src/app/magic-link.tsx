import { NotAvailableYet } from '../components/NotAvailableYet';

export default function MagicLinkScreen() {
  return <NotAvailableYet title="Autentificare" />;
}
