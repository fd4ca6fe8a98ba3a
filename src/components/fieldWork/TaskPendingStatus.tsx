/*
 * Shows how far a task change saved on the phone has come, or that the saved changes are still
 * being read or could not be read. One caption, colour and icon are worked out first from the row
 * and the reading state, then drawn either as a compact line or as a full block. The full block
 * can add a hint, a link to check again and, for a refused report, its reason and the choices for
 * it.
 */
import { StyleSheet, View } from 'react-native';
import type { PendingTaskTransition } from '@/database/mobileAgentV1';
import type { RefusedReport } from '@/hooks/fieldWork/useRefusedReport';
import { useMobileCopy } from '@/i18n';
import { taskPendingHint, taskPendingLabel } from '@/services/fieldWork/pendingTransitions';
import { isRead, type ReadState } from '@/services/foundation/readState';
import { GN_ACCENTS, TONES, withOpacity } from '@/theme/ink';
import { Icon } from '../Icon';
import { layout, type } from '../pageStyles';
import { choicesOf, RefusedChoices } from '../RefusedChoices';
import { TextLink } from '../TextLink';
import { FontScaleText } from '../text';

interface TaskPendingStatusProps {
  row?: PendingTaskTransition | null;
  /** Of the reading that the row would be in. */
  state: ReadState;
  /**
   * Without it no link is drawn, whatever the state.
   */
  onCheck?(): void;
  /** That row, where it is a refused report. */
  refused?: RefusedReport;
  /**
   * Handed on to the choices of a refused report, so it matters only together with `refused` and
   * outside `compact`.
   */
  onReopened?(): void;
  /** For a card in a list: no hint and no button. */
  compact?: boolean;
}

export function TaskPendingStatus({ row, state, onCheck, refused, onReopened, compact }: TaskPendingStatusProps) {
  const { copy } = useMobileCopy();
  // Nothing is shown only once the reading has succeeded without a row. Before that, a missing row
  // proves nothing, so the caption below says that the check is running or has failed.
  if (isRead(state) && !row) return null;
  const error = state === 'error';

  // A failed reading turns the block amber even when there is a row. The caption still comes from
  // that row, while the link reads 'Reîncearcă'.
  const isWarning = error || row?.state === 'dead_letter';
  const color = isWarning ? TONES.amber.base : GN_ACCENTS.steel;
  // Used only when there is no warning. The phone icon also stands for a reading in progress,
  // where there is no row yet.
  const calmIcon = row?.state === 'done' ? 'cloud-done-outline' : 'phone-portrait-outline';
  const icon = <Icon name={isWarning ? 'alert-circle-outline' : calmIcon} size={compact ? 16 : 20} color={color} />;
  const caption = row
    ? taskPendingLabel(row)
    : copy(error ? 'Nu putem verifica acțiunile salvate.' : 'Verificăm acțiunile de pe telefon…');

  // Leaves before the refused texts and choices, so a card in a list shows the caption alone even
  // for a refused report.
  if (compact) {
    return (
      <View accessibilityLiveRegion="polite" style={styles.compact}>
        {icon}
        <FontScaleText style={[type.small, layout.grow, { color }]}>{caption}</FontScaleText>
      </View>
    );
  }
  return (
    <>
      <View accessibilityLiveRegion="polite" style={styles.full}>
        <View style={[styles.badge, { backgroundColor: withOpacity(color, 0.08) }]}>{icon}</View>
        <View style={[layout.grow, styles.texts]}>
          <FontScaleText style={[type.strong, { color }]}>{caption}</FontScaleText>
          {refused && <FontScaleText style={type.body}>{refused.what}</FontScaleText>}
          {refused?.reason && <FontScaleText style={type.small}>{refused.reason}</FontScaleText>}
          {row && <FontScaleText style={type.small}>{taskPendingHint(row)}</FontScaleText>}
          {onCheck && (row || error) && (
            <TextLink label={copy(error ? 'Reîncearcă' : 'Verifică starea')} iconBefore="refresh" onPress={onCheck} />
          )}
        </View>
      </View>
      {refused && <RefusedChoices what={refused.what} {...choicesOf(refused.operationId, true, onReopened)} />}
    </>
  );
}

const styles = StyleSheet.create({
  compact: { flexDirection: 'row', alignItems: 'center', gap: 6 },
  full: { flexDirection: 'row', gap: 12 },
  badge: { width: 40, height: 40, borderRadius: 20, alignItems: 'center', justifyContent: 'center' },
  texts: { justifyContent: 'center' },
});
