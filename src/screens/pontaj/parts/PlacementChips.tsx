/*
 * Lets the worker declare where he carries the phone, with a footnote on which places are fully
 * supported. The current placement and the function that changes it both come from
 * `useDeclaredPlacement`; the component adds the labels and passes `isDisabled` on to the choices.
 */
import { StyleSheet, View } from 'react-native';
import { Choices } from '@/components/fieldWork/pieces';
import { type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import {
  DECLARED_ACTIVITY_PLACEMENT_OPTIONS,
  type DeclaredActivityPlacement,
} from '@/services/timeTracking/activityPlacementService';
import { INK_SURFACES } from '@/theme/ink';
import { useDeclaredPlacement } from '../state/useDeclaredPlacement';

/**
 * The `Record` type asks for a label for every placement, so one added to the union without a text
 * here fails the type check.
 */
const LABELS: Record<DeclaredActivityPlacement, string> = {
  trouser_pocket: 'Buzunar pantaloni',
  belt: 'Curea',
  shirt_pocket: 'Buzunar tricou',
  jacket_pocket: 'Buzunar geaca',
  hand: 'Mana',
  other: 'Alta',
};

export function PlacementChips({ isDisabled }: { isDisabled: boolean }) {
  const { copy, locale } = useMobileCopy();
  const { placement, choose } = useDeclaredPlacement();
  // The question is translated first and put into capitals afterwards, by the rules of the current
  // locale.
  return (
    <View style={styles.block}>
      <Choices
        chosen={placement}
        isDisabled={isDisabled}
        label={copy('Unde porți telefonul acum?').toLocaleUpperCase(locale)}
        onChoose={choose}
        options={DECLARED_ACTIVITY_PLACEMENT_OPTIONS.map((value) => ({ value, text: copy(LABELS[value]) }))}
      />
      <FontScaleText style={[type.small, styles.footnote]}>
        {copy('Buzunarul de pantaloni este suportat complet. Restul plasărilor rulează degradat sau doar în shadow.')}
      </FontScaleText>
    </View>
  );
}

const styles = StyleSheet.create({
  block: { gap: 12, marginTop: 8, paddingTop: 16, borderTopWidth: 1, borderTopColor: INK_SURFACES.surfaceHair },
  footnote: { fontSize: 12, lineHeight: 17, color: INK_SURFACES.textFaint },
});
