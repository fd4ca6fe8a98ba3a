/*
 * Draws one dispute as a card: its type and day, a status badge, the message, the hours, when it
 * was sent and, if there is one, the answer. Status and tone come from the shared row rules, while
 * the visible words go through the translation here. Missing or unreadable values drop their part
 * of the card instead of showing a placeholder.
 */
import { StyleSheet, View } from 'react-native';
import { AuroraIdentity } from '@/components/Aurora';
import { StatusBadge } from '@/components/hours/StatusBadge';
import { Icon, type IconName } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { INK_SURFACES, TONES, type Tone, withOpacity } from '@/theme/ink';
import { disputeTypeLabel } from '@/utils/disputeTypeLabel';
import { formatHoursMinutes } from '@/utils/gamificationUtils';
import { formatWorkerDate, formatWorkerTime, WORKER_DATE_FALLBACK } from '@/utils/workerDate';
import { type DisputeRow, type DisputeTone, describeDisputeRow, disputeStatusMeta } from './disputeRows';

/** A refusal is an answer, not a fault of the worker's: it is grey, never red. */
const BADGE_TONES: Readonly<Record<DisputeTone, Pick<Tone, 'base' | 'tint'>>> = {
  pending: { base: TONES.amber.base, tint: withOpacity(TONES.amber.base, 0.16) },
  approved: { base: TONES.green.base, tint: withOpacity(TONES.green.base, 0.16) },
  rejected: { base: INK_SURFACES.textMuted, tint: withOpacity(INK_SURFACES.text, 0.07) },
};

/**
 * Only two types have an icon of their own. All others, a missing type included, get the clock.
 */
function typeIcon(disputeType: string | undefined): IconName {
  if (disputeType === 'wrong_project') return 'location-outline';
  return disputeType === 'missing_entry' ? 'calendar-outline' : 'time-outline';
}

export function DisputeCard({ row }: { row: DisputeRow }) {
  const { copy } = useMobileCopy();
  const { claimedHours, recordedHours, createdAt } = row;
  const { label, tone } = disputeStatusMeta(row.status);
  const day = formatWorkerDate(row.date);
  const date = formatWorkerDate(createdAt);
  // The formatted date is compared with the fallback text instead of testing the timestamp, so a
  // value that cannot be formatted is treated like a missing one. The time is formatted only when
  // the date is good.
  const sent =
    date === WORKER_DATE_FALLBACK
      ? copy('Trimisă')
      : copy('Trimisă pe {{date}}, {{time}}', { date, time: formatWorkerTime(createdAt) });
  // The recorded hours stand inside the line of the claimed ones. With 7.25 claimed and 0 recorded
  // both are shown, because the type is tested and not the value. With 0 claimed the whole line is
  // left out. Whether there is an answer is taken from the row description, whose untranslated
  // text is not used here.
  return (
    <View style={[layout.card, styles.card]}>
      <View style={layout.row}>
        <Icon name={typeIcon(row.type)} size={22} color={INK_SURFACES.textMuted} />
        <View style={layout.grow}>
          <CopyText style={type.strong}>{disputeTypeLabel(row.type)}</CopyText>
          {day !== WORKER_DATE_FALLBACK && <FontScaleText style={type.small}>{day}</FontScaleText>}
        </View>
      </View>
      <View style={layout.row}>
        <StatusBadge label={copy(label)} tone={BADGE_TONES[tone]} />
      </View>
      {!!row.message && <FontScaleText style={type.body}>{row.message}</FontScaleText>}
      {typeof claimedHours === 'number' && claimedHours > 0 && (
        <FontScaleText style={type.small}>
          {`${copy('Ore raportate de tine:')} ${formatHoursMinutes(claimedHours)}`}
          {typeof recordedHours === 'number' && ` · ${copy('în sistem:')} ${formatHoursMinutes(recordedHours)}`}
        </FontScaleText>
      )}
      <FontScaleText style={type.small}>
        {tone === 'pending' ? `${sent} · ${copy('responsabilul o verifică')}` : sent}
      </FontScaleText>
      {describeDisputeRow(row).answer !== null && <Answer row={row} isApproved={tone === 'approved'} />}
    </View>
  );
}

/**
 * An answer is recognised by its name or date, not by the status, so it can also appear on a card
 * that still counts as pending. Only an approval colours the line green.
 */
function Answer({ row, isApproved }: { row: DisputeRow; isApproved: boolean }) {
  const { copy } = useMobileCopy();
  // An empty name falls back to the team as well. The initial is taken from whichever is used:
  // 'Ana' gives 'A'.
  const name = row.resolvedByName || copy('echipa ta');
  // The separator belongs to the date, so without a date no loose dot is left behind.
  const date = row.resolvedAt ? ` · ${formatWorkerDate(row.resolvedAt)}` : '';
  return (
    <View style={styles.answer}>
      <View style={layout.row}>
        <AuroraIdentity name={name.trim().charAt(0)} size={32} />
        <FontScaleText style={[type.small, layout.grow, isApproved && styles.approved]}>
          {copy('Răspuns de {{name}}{{date}}', { name, date })}
        </FontScaleText>
      </View>
      {!!row.resolution && <FontScaleText style={type.body}>{row.resolution}</FontScaleText>}
    </View>
  );
}

const styles = StyleSheet.create({
  card: { gap: 10 },
  answer: { gap: 8, paddingTop: 12, borderTopWidth: 1, borderTopColor: INK_SURFACES.surfaceHair },
  approved: { color: TONES.green.base },
});
