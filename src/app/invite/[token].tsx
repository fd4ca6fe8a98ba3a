import { NotAvailableYet } from '../../components/NotAvailableYet';

export default function InviteRedirectScreen() {
  return <NotAvailableYet title="Invitație" />;
}
