import { router } from 'expo-router';
import { ScreenHeader } from '@/components/ScreenHeader';
import { useMobileCopy } from '@/i18n';
import { FieldPage } from '../../fieldWork/FieldPage';
import { SiteMachinesList } from './SiteMachinesList';

export function UtilajeScreen() {
  const { copy } = useMobileCopy();
  return (
    <FieldPage header={<ScreenHeader title={copy('Utilaje pe șantier')} />}>
      <SiteMachinesList onOpen={(equipmentId) => router.push({ pathname: '/utilaj-sef', params: { equipmentId } })} />
    </FieldPage>
  );
}
