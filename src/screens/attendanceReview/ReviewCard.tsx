/*
 * Draws one stuck attendance item as a card: what it was, where and when, why it is stuck and what
 * happens next. The item's requeueSafe flag picks the badge and the advice, while reviewWording
 * turns the raw codes into source texts that are translated here.
 */
import { StyleSheet, View } from 'react-native';
import { look } from '@/components/hours/look';
import { StatusBadge } from '@/components/hours/StatusBadge';
import { type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { AttendanceReviewItem } from '@/services/offlineSync/reviewItems';
import { TONES } from '@/theme/ink';
import { formatWhen, humanizeReason, primaryLabel } from './reviewWording';

export function ReviewCard({ item }: { item: AttendanceReviewItem }) {
  const { copy } = useMobileCopy();
  const { requeueSafe } = item;
  // A missing project name or time drops out together with its separator. With both the line reads
  // "Bloc A · 10 iun., 08:00"; with neither it is empty and the unknown time text takes its place.
  const placeAndTime = [item.projectName, formatWhen(item)].filter(Boolean).join(' · ');
  return (
    <View style={look.card} testID="review-card">
      <View style={styles.head}>
        <View style={[look.tightRow, styles.titleRow]}>
          <CopyText style={type.strong}>{primaryLabel(item)}</CopyText>
          <StatusBadge
            label={copy(requeueSafe ? 'Se poate retrimite' : 'Are nevoie de ajutor')}
            tone={requeueSafe ? 'green' : 'amber'}
          />
        </View>
        <FontScaleText style={type.small}>{placeAndTime || copy('Timp necunoscut')}</FontScaleText>
      </View>
      <CopyText style={type.body}>{humanizeReason(item)}</CopyText>
      <CopyText style={[type.small, styles.safe]}>
        {requeueSafe
          ? 'Orele tale: salvate pe telefon ✓ → se retrimit la server → le vezi în Ore'
          : 'Orele tale sunt salvate pe telefon ✓ — nu se pierd, le rezolvăm împreună'}
      </CopyText>
      {!requeueSafe && (
        <CopyText style={type.small}>
          Nu se poate retrimite de pe telefon. Îl rezolvă firma în pontaj; spune-i responsabilului dacă durează.
        </CopyText>
      )}
      <FontScaleText style={look.note}>{copy('Încercări: {{count}}', { count: item.retryCount })}</FontScaleText>
    </View>
  );
}

/**
 * The green box serves both kinds of item, because either text tells the worker that the hours are
 * saved on the phone.
 */
const styles = StyleSheet.create({
  head: { gap: 4 },
  titleRow: { flexWrap: 'wrap', justifyContent: 'space-between' },
  safe: { padding: 12, borderRadius: 14, backgroundColor: TONES.green.tint, color: TONES.green.base },
});
