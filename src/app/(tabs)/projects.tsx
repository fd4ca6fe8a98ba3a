import { NotAvailableYet } from '@/components/NotAvailableYet';

export default function ProjectsScreen() {
  return <NotAvailableYet title="Locații de lucru" />;
}
