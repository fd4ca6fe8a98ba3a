/*
 * Takes the machine's id from the route and the chief's identity from the session, and opens the
 * panel only when it has both. Without a usable id it points to the list; without a key, company
 * or worker it says that there is no access.
 */
import { router, useLocalSearchParams } from 'expo-router';
import { Button } from '@/components/Button';
import { type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { useMobileCopy } from '@/i18n';
import { NO_ACCESS } from '@/services/fieldWork/machines/wording';
import { trimmedOrNull } from '@/utils/plainData';
import { MachinePage, SiteMachineBossPanel } from './SiteMachineBossPanel';

export function UtilajSefScreen() {
  const { copy } = useMobileCopy();
  const { key, session } = useWorkerSession();
  // A repeated parameter arrives as an array: two ids give a length of 2 and count as no choice.
  const given = [useLocalSearchParams<{ equipmentId?: string | string[] }>().equipmentId].flat();
  const equipmentId = given.length === 1 ? trimmedOrNull(given[0]) : null;
  if (!equipmentId) {
    return (
      <MachinePage>
        <CopyText style={type.muted}>Nu este ales niciun utilaj. Deschide un utilaj din lista șantierului.</CopyText>
        <Button label={copy('Vezi utilajele șantierului')} onPress={() => router.replace('/utilaje')} />
      </MachinePage>
    );
  }
  const { companyId, workerId } = session;
  if (!key || !companyId || !workerId) {
    return (
      <MachinePage>
        <FontScaleText style={type.muted}>{copy(NO_ACCESS)}</FontScaleText>
      </MachinePage>
    );
  }
  const scope = { companyId, workerId, equipmentId };
  // A change of company, worker or machine changes the key, so React mounts a new panel and no
  // form or message carries over.
  return <SiteMachineBossPanel key={JSON.stringify(scope)} scope={scope} />;
}
