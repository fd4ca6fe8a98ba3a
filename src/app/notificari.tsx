import { NotAvailableYet } from '../components/NotAvailableYet';

export default function NotificariScreen() {
  return <NotAvailableYet title="Notificări" />;
}
