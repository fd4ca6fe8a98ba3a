import { NotAvailableYet } from '../components/NotAvailableYet';

export default function TermsScreen() {
  return <NotAvailableYet title="Termeni" />;
}
