import { NotAvailableYet } from '../../components/NotAvailableYet';

export default function LoginScreen() {
  return <NotAvailableYet title="Autentificare" />;
}
