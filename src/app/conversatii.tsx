import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function ConversationsRoute() {
  return <NotAvailableYet title="Conversații" />;
}
