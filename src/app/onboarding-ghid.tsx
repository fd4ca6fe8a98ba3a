import { NotAvailableYet } from '../components/NotAvailableYet';

export default function OnboardingGhidScreen() {
  return <NotAvailableYet title="Ghid" />;
}
