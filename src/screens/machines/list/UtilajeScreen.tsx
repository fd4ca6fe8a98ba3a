/*
 * Wraps the machine list in a titled page and turns a press into a route that carries the
 * machine's id.
 */
import { router } from 'expo-router';
import { Page } from '@/components/Page';
import { useMobileCopy } from '@/i18n';
import { SiteMachinesList } from './SiteMachinesList';

export function UtilajeScreen() {
  const { copy } = useMobileCopy();
  return (
    <Page title={copy('Utilaje pe șantier')}>
      <SiteMachinesList onOpen={(equipmentId) => router.push({ pathname: '/utilaj-sef', params: { equipmentId } })} />
    </Page>
  );
}
