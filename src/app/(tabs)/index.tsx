/*
 * Shows the home tab as not available yet, with the notification bell passed in as a child.
 */
import { NotAvailableYet } from '@/components/NotAvailableYet';
import { NotificationBell } from '@/components/NotificationBell';

export default function HomeScreen() {
  return (
    <NotAvailableYet isMainTab title="Acasă">
      <NotificationBell />
    </NotAvailableYet>
  );
}
