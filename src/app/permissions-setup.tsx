import { NotAvailableYet } from '../components/NotAvailableYet';

export default function PermissionsSetupScreen() {
  return <NotAvailableYet title="Permisiuni" />;
}
