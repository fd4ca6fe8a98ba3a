import { NotAvailableYet } from '../../components/NotAvailableYet';

export default function HomeScreen() {
  return <NotAvailableYet title="Acasă" />;
}
