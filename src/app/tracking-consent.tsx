import { NotAvailableYet } from '../components/NotAvailableYet';

export default function TrackingConsentScreen() {
  return <NotAvailableYet title="Acord de localizare" />;
}
