import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { ChoiceRow } from '@/components/ChoiceRow';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { Heading } from '@/components/Heading';
import { Icon } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { WorkerSheet } from '@/components/WorkerSheet';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS, INK_SURFACES, RADII } from '@/theme/ink';
import { SiteAssessment } from './SiteAssessment';
import type { MySafety } from './useMySafety';

export function SiteRequirements({ safety }: { safety: MySafety }) {
  const { copy } = useMobileCopy();
  const { sites, projectId, whyNoSites } = safety;
  const [isChoosing, setChoosing] = useState(false);
  const chooseWords = copy('Alege locația');
  return (
    <View style={fieldLayout.card}>
      <Heading text={copy('Cerințele locației')} />
      {!safety.isConnected && (
        <CopyText style={type.warning}>Fără legătură cu serverul. Informațiile afișate pot fi vechi.</CopyText>
      )}
      <Pressable
        accessibilityLabel={chooseWords}
        accessibilityRole="button"
        aria-expanded={isChoosing}
        disabled={sites.length === 0}
        onPress={() => setChoosing(true)}
        style={({ pressed }) => [layout.row, styles.chooser, (pressed || sites.length === 0) && layout.pressed]}
      >
        <Icon color={GN_ACCENTS.steel} name="location-outline" size={20} />
        <FontScaleText style={[type.strong, layout.grow]}>
          {sites.find(({ _id }) => _id === projectId)?.name ?? chooseWords}
        </FontScaleText>
        <Icon color={INK_SURFACES.textMuted} name="chevron-down" size={20} />
      </Pressable>
      {whyNoSites && <FontScaleText style={type.muted}>{copy(whyNoSites)}</FontScaleText>}
      {safety.areSitesPartial && (
        <CopyText style={type.warning}>
          Lista locațiilor este parțială. Cere firmei să verifice locația care lipsește.
        </CopyText>
      )}
      {!!projectId && <SiteAssessment {...safety} />}

      <WorkerSheet dark onClose={() => setChoosing(false)} scrollable title={chooseWords} visible={isChoosing}>
        <View style={fieldLayout.group}>
          {sites.map(({ _id, name }) => (
            <ChoiceRow
              key={_id}
              isChosen={_id === projectId}
              kind="radio"
              label={name}
              onPress={() => {
                safety.choose(_id);
                setChoosing(false);
              }}
            />
          ))}
        </View>
      </WorkerSheet>
    </View>
  );
}

const styles = StyleSheet.create({
  chooser: { minHeight: 48, padding: 12, borderRadius: RADII.badge, backgroundColor: INK_SURFACES.surfaceRaised },
});
