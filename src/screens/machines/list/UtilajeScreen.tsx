import { router } from 'expo-router';
import { ScreenHeader } from '@/components/ScreenHeader';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { useMobileCopy } from '@/i18n';
import { FieldPage } from '../../fieldWork/FieldPage';
import { SiteMachinesList } from './SiteMachinesList';

export function UtilajeScreen() {
  const { copy } = useMobileCopy();
  const { sessionToken } = useSessionOwner();
  return (
    <FieldPage header={<ScreenHeader title={copy('Utilaje pe șantier')} />}>
      <SiteMachinesList
        onOpen={(equipmentId) => router.push({ pathname: '/utilaj-sef', params: { equipmentId } })}
        sessionToken={sessionToken}
      />
    </FieldPage>
  );
}
