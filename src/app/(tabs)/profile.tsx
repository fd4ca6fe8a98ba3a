import { NotAvailableYet } from '../../components/NotAvailableYet';

export default function ProfileScreen() {
  return <NotAvailableYet title="Profil" />;
}
