/*
 * Shows a single row that leads to /utilaje, and only to a user whose role is 'sef_santier'; with
 * another role or no user it renders nothing.
 */
import { memo } from 'react';
import { DoorRow } from '@/components/hours/DoorRow';
import { useMobileCopy } from '@/i18n';
import { useAuthStore } from '@/store/authStore';

export const MachinesHomeDoor = memo(() => {
  const { copy } = useMobileCopy();
  const isSiteChief = useAuthStore(({ user }) => user?.role === 'sef_santier');
  if (!isSiteChief) return null;
  return (
    <DoorRow
      detail={copy('Cine le are, ce e defect, ce scadențe vin')}
      icon="build-outline"
      route="/utilaje"
      testID="home-machines-door"
      title={copy('Utilaje pe șantier')}
    />
  );
});
