/*
 * Draws the amber note that tells a worker what has to be redone, signed with the reviewer's name
 * and the day where those are known. It is read aloud as one element instead of line by line.
 */
import { StyleSheet, View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import { dayAndMonth } from '@/services/fieldWork/tasks/beforeWork';
import { RADII, TONES } from '@/theme/ink';
import { Icon } from '../../Icon';
import { layout, type } from '../../pageStyles';
import { FontScaleText } from '../../text';

interface LucrareReviewNoteProps {
  note: string;
  reviewerName?: string | null;
  reviewedAt?: number | null;
  locale: string;
}

export function LucrareReviewNote({ note, reviewerName, reviewedAt, locale }: LucrareReviewNoteProps) {
  const { copy } = useMobileCopy();
  // Missing parts drop out together with their comma: a name without a date gives "— Ion", a date
  // alone gives just the date. With neither, the string is empty and the signature line isn't
  // drawn. A `reviewedAt` of 0 counts as missing too.
  const signature = [reviewerName, reviewedAt && dayAndMonth(reviewedAt, locale)].filter(Boolean).join(', ');
  return (
    <View accessible accessibilityRole="summary" style={styles.note}>
      <View style={layout.row}>
        <Icon name="return-down-back" size={20} color={TONES.amber.base} />
        <FontScaleText style={[type.warning, layout.grow]}>{copy('De refăcut')}</FontScaleText>
      </View>
      <FontScaleText style={type.body}>{note}</FontScaleText>
      {!!signature && <FontScaleText style={type.small}>{`— ${signature}`}</FontScaleText>}
    </View>
  );
}

const styles = StyleSheet.create({
  note: { gap: 6, padding: 16, borderRadius: RADII.badge, backgroundColor: TONES.amber.tint },
});
