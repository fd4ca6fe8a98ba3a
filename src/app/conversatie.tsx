import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function ConversationRoute() {
  return <NotAvailableYet title="Conversație" />;
}
