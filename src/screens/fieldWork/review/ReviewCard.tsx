/*
 * Shows one task waiting for review, with its details and photos, and below them one of two
 * states. At first it offers the two decisions; once one is chosen for this very task, a note
 * field with cancel and confirm buttons takes their place. The card keeps no state of its own: the
 * selection and the note live in the shared review object, so at most one card at a time has its
 * note open.
 */
import { Image, StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { Heading } from '@/components/Heading';
import { type } from '@/components/pageStyles';
import { TextField } from '@/components/TextField';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { SiteReviewQueueRow } from '@/services/fieldWork/tasks/reviewQueue';
import { INK_SURFACES, RADII } from '@/theme/ink';
import { DAY_AND_TIME, formatWorkerDate } from '@/utils/workerDate';
import { DECISIONS, type Review } from './useReview';

export function ReviewCard({ row, review }: { row: SiteReviewQueueRow; review: Review }) {
  const { copy, locale } = useMobileCopy();
  // Each photo address is also the React key of its image, so the addresses must differ within a
  // task. The spoken labels count from 1: the image at index 0 is photo 1.
  const { taskId, submittedAt, photoUrls } = row;
  // Missing parts are filtered out before joining, so a row without a submission time shows only
  // the site and the doer, with no separator left hanging.
  const meta = [row.siteName, row.doerName, submittedAt && formatWorkerDate(submittedAt, DAY_AND_TIME, locale)];
  // Null unless the open decision belongs to this task. It picks the texts for that decision and
  // also switches the card between its two states.
  const words = review.selection?.taskId === taskId ? DECISIONS[review.selection.decision] : null;
  const { pair } = fieldLayout;
  return (
    <View style={fieldLayout.card}>
      <Heading text={row.title} />
      <FontScaleText style={type.small}>{meta.filter(Boolean).join(' · ')}</FontScaleText>
      {!!row.note && <FontScaleText style={type.body}>{`„${row.note}”`}</FontScaleText>}
      {photoUrls.length > 0 && (
        <View style={pair}>
          {photoUrls.map((uri, at) => (
            <Image
              accessible
              accessibilityLabel={copy('Fotografia {{n}}', { n: at + 1 })}
              key={uri}
              source={{ uri }}
              style={styles.photo}
            />
          ))}
        </View>
      )}
      {photoUrls.length === 0 && !row.requiresPhoto && <CopyText style={type.small}>Fără poze.</CopyText>}
      {words ? (
        <>
          <TextField
            label={copy(words.label)}
            maxLength={2000}
            multiline
            onChangeText={review.setNote}
            placeholder={copy(words.placeholder)}
            value={review.note}
          />
          <View style={pair}>
            <Button
              isDisabled={review.isBusy}
              label={copy('Renunț')}
              onPress={review.cancel}
              isHalf
              variant="outline"
            />
            <Button isBusy={review.isBusy} label={copy(words.button)} onPress={() => review.decide(row)} isHalf />
          </View>
        </>
      ) : (
        <View style={pair}>
          <Button
            label={copy('Cere refacere')}
            onPress={() => review.choose(taskId, 'rework_requested')}
            isHalf
            variant="outline"
          />
          <Button label={copy('Acceptă')} onPress={() => review.choose(taskId, 'approved')} isHalf />
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  photo: { width: 132, height: 132, borderRadius: RADII.badge, backgroundColor: INK_SURFACES.surfaceRaised },
});
