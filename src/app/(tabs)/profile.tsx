import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function ProfileScreen() {
  return <NotAvailableYet isMainTab title="Profil" />;
}
