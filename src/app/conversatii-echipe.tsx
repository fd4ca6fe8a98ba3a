import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function TeamConversationScreen() {
  return <NotAvailableYet title="Conversații de echipă" />;
}
