/*
 * Shows a card with the materials asked for and used for one task. The hook fetches and words the
 * rows; this component draws them in the order they come and keeps no state.
 */
import { StyleSheet, View } from 'react-native';
import { useTaskMaterials } from '@/hooks/materials/useTaskMaterials';
import { useMobileCopy } from '@/i18n';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { Heading } from '../Heading';
import { layout, type } from '../pageStyles';
import { CopyText, FontScaleText } from '../text';

interface LucrareMaterialsBlockProps {
  taskId: string;
  /** Each change reads the lists again. */
  refreshKey?: string;
}

/** What the worker asked for and used for one task, as the server has it. */
export function LucrareMaterialsBlock({ taskId, refreshKey }: LucrareMaterialsBlockProps) {
  const { copy } = useMobileCopy();
  const rows = useTaskMaterials(taskId, refreshKey);
  // No rows and an empty list are different answers. A missing list hides the card, while an empty
  // one shows the note that nothing was asked for yet, which must not be claimed when the server's
  // answer is not known.
  if (!rows) return null;
  const title = copy('Materiale pentru lucrare');
  return (
    <View accessibilityLabel={title} style={layout.card}>
      <Heading text={title} />
      {rows.length === 0 && (
        <CopyText style={[type.muted, styles.row]}>Nimic cerut sau folosit încă pentru lucrarea asta.</CopyText>
      )}
      {rows.map(({ key, title: material, state, tone }, at) => (
        <View key={key} style={[styles.row, at > 0 && styles.line]}>
          <FontScaleText style={type.strong}>{material}</FontScaleText>
          <FontScaleText style={[type.small, (tone === 'wait' || tone === 'refused') && styles.waiting]}>
            {state}
          </FontScaleText>
        </View>
      ))}
    </View>
  );
}

/**
 * The line belongs to the second row onwards, with 10 above it and 10 below. Waiting and refused
 * rows share the amber colour, so the words of the state have to tell them apart.
 */
const styles = StyleSheet.create({
  row: { paddingTop: 10 },
  line: { marginTop: 10, borderTopWidth: 1, borderTopColor: INK_SURFACES.surfaceHair },
  waiting: { color: TONES.amber.base },
});
