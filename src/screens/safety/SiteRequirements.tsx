/*
 * The card in which a worker picks one of his assigned sites and reads its requirements. The
 * choice goes back to useMySafety through choose, which changes the query, and the new records
 * come down again to SiteAssessment. Warnings about a lost connection or an incomplete list stand
 * beside the content and do not replace it.
 */
import { View } from 'react-native';
import { ChoiceFromList } from '@/components/fieldWork/ChoiceFromList';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { Heading } from '@/components/Heading';
import { type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { named } from '@/services/fieldWork/assignedProjects';
import { SiteAssessment } from './SiteAssessment';
import type { MySafety } from './useMySafety';

export function SiteRequirements({ safety }: { safety: MySafety }) {
  const { copy } = useMobileCopy();
  const { sites, projectId, whyNoSites } = safety;
  // The picker is disabled without sites, and whyNoSites then gives the reason. SiteAssessment
  // appears only once there is a projectId; it receives the whole of safety but reads just records
  // and state. Offline, records that are still held stay visible under the warning that they may
  // be old.
  return (
    <View style={fieldLayout.card}>
      <Heading text={copy('Cerințele locației')} />
      {!safety.isConnected && (
        <CopyText style={type.warning}>Fără legătură cu serverul. Informațiile afișate pot fi vechi.</CopyText>
      )}
      <ChoiceFromList
        chosen={projectId}
        icon="location-outline"
        isDisabled={sites.length === 0}
        label={copy('Alege locația')}
        onChoose={safety.choose}
        options={named(sites).map(({ id, name }) => ({ value: id, text: name }))}
        rowIcon="location-outline"
      />
      {whyNoSites && <FontScaleText style={type.muted}>{copy(whyNoSites)}</FontScaleText>}
      {safety.areSitesPartial && (
        <CopyText style={type.warning}>
          Lista locațiilor este parțială. Cere firmei să verifice locația care lipsește.
        </CopyText>
      )}
      {!!projectId && <SiteAssessment {...safety} />}
    </View>
  );
}
