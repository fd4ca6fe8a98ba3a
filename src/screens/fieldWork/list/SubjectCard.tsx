/*
 * Draws one field subject as a pressable card that opens its detail route. Title, summary, status
 * and urgency are all derived from the snapshot by the field-work services, while the state of
 * unsent task changes comes from the `pending` object handed in by the list. That object is shared
 * by the cards, so a card looks up its own row by subject id instead of reading storage itself.
 */
import { router } from 'expo-router';
import { StyleSheet, View } from 'react-native';
import { TaskPendingStatus } from '@/components/fieldWork/TaskPendingStatus';
import { Icon } from '@/components/Icon';
import { IconBadge } from '@/components/list/ListRow';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import type { FieldSubjectSnapshot } from '@/database/mobileAgentV1';
import type { PendingTaskTransitions } from '@/hooks/fieldWork/usePendingTaskTransitions';
import { useMobileCopy } from '@/i18n';
import { fieldTaskMeta } from '@/services/fieldWork/fieldPlan';
import {
  FIELD_SUBJECT_SECTIONS,
  fieldSubjectNeedsAction,
  fieldSubjectStatusLabel,
  fieldSubjectSummary,
  fieldSubjectTitle,
} from '@/services/fieldWork/fieldSubjects';
import { taskPendingLabel } from '@/services/fieldWork/pendingTransitions';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { officeTime } from '@/utils/time';

export function SubjectCard({
  snapshot,
  pending,
}: {
  snapshot: FieldSubjectSnapshot;
  pending: PendingTaskTransitions;
}) {
  const { copy, locale } = useMobileCopy();
  const { subjectType, subjectId } = snapshot.subject;
  // A subject type without an entry in the sections falls back to the briefcase, so the badge
  // still has an icon.
  const icon = FIELD_SUBJECT_SECTIONS.find(({ type }) => type === subjectType)?.icon ?? 'briefcase-outline';
  const needsAction = fieldSubjectNeedsAction(snapshot);
  // The readers run in array order, so their order must match the names on the left; swapping two
  // would put, say, the status where the summary belongs without a type error if both return
  // strings.
  const [title, summary, status] = [fieldSubjectTitle, fieldSubjectSummary, fieldSubjectStatusLabel].map((read) =>
    read(snapshot),
  );
  // The service receives its words already translated, and the clock is read at each render, so
  // "azi" and "mâine" are judged against office time at that moment. An empty result leaves the
  // line out.
  const meta = fieldTaskMeta(snapshot, locale, officeTime.now(), {
    today: copy('azi'),
    tomorrow: copy('mâine'),
    urgent: copy('urgentă'),
    high: copy('prioritate mare'),
  });
  const isTask = subjectType === 'task';
  // Non-task subjects skip the lookup, since their ids are not among those the hook was asked
  // about.
  const row = isTask ? pending.forTask(subjectId) : undefined;
  // A label on the pressable is what a screen reader speaks in place of the nested texts, so the
  // pending state has to be woven in here too. The visible `TaskPendingStatus` is mounted for a
  // task even without a row, because it also receives the overall `pending.state`.
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={`${title}. ${status}. ${row ? taskPendingLabel(row) : ''} ${summary}`}
      onPress={() => router.push({ pathname: '/teren-detaliu', params: { subjectType, subjectId } })}
      style={({ pressed }) => [layout.card, layout.row, styles.card, pressed && layout.pressed]}
    >
      <IconBadge ion={icon} tone={needsAction ? 'amber' : 'neutral'} />
      <View style={[layout.grow, styles.texts]}>
        <FontScaleText numberOfLines={2} style={type.strong}>
          {title}
        </FontScaleText>
        {/* Whole: its end says when and how urgent. */}
        {meta && <FontScaleText style={[type.small, styles.meta]}>{meta}</FontScaleText>}
        <FontScaleText numberOfLines={2} style={type.small}>
          {summary}
        </FontScaleText>
        <FontScaleText style={[type.kicker, needsAction && styles.attention]}>{status}</FontScaleText>
        {isTask && <TaskPendingStatus compact state={pending.state} row={row} />}
      </View>
      <Icon name="chevron-forward" size={18} color={INK_SURFACES.textFaint} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  card: { padding: 14, borderRadius: 22, marginBottom: 10 },
  texts: { gap: 3 },
  meta: { fontSize: 13, color: INK_SURFACES.text },
  attention: { color: TONES.amber.base },
});
