import { NotAvailableYet } from '../components/NotAvailableYet';

export default function NoticeDocumentScreen() {
  return <NotAvailableYet title="Informare" />;
}
