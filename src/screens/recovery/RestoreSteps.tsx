/*
 * Shows how far a restore has come and what it means for recording hours. `RestoreSteps` compares
 * the index of each step with the count of completed ones, and `RestoreOutcome` looks at the stage
 * of the event. Both only read the `restore` object they are given, and each draws nothing when it
 * has nothing to tell.
 */
import { View } from 'react-native';
import { Button } from '@/components/Button';
import { IconLine } from '@/components/fieldWork/pieces';
import { Icon } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { styles } from './parts';
import { RESTORE_STEPS } from './restoreViews';
import type { RecoveryRestore } from './useRecoveryRestore';

/**
 * Steps count from zero, so the completed count is also the index of the current step. With one
 * completed, step 0 is 'Gata', step 2 is 'Urmează', and step 1 depends on what the restore is
 * doing.
 */
function stepStatus(step: number, { progress, event, isDisabled }: RecoveryRestore): string {
  const completed = progress?.completedSteps ?? 0;
  if (step < completed) return 'Gata';
  if (step > completed) return 'Urmează';
  // Tested before `isDisabled`, so that a step waiting for a check is not called running.
  if (event?.stage === 'review') return 'De verificat';
  return isDisabled ? 'În curs' : 'Urmează';
}

export function RestoreSteps({ restore }: { restore: RecoveryRestore }) {
  const { copy } = useMobileCopy();
  // Without progress there is no list at all, rather than one in which each step is still to come.
  if (!restore.progress) return null;
  const { completedSteps } = restore.progress;
  return (
    <View testID="restore-progress" style={styles.card}>
      {RESTORE_STEPS.map((title, step) => {
        const isDone = step < completedSteps;
        // Seen in the row and spoken in its label. The row is one accessible element, so a screen
        // reader gets the step and its status together.
        const status = copy(stepStatus(step, restore));
        return (
          <View key={title} accessible accessibilityLabel={`${copy(title)}: ${status}`} style={layout.row}>
            <Icon
              name={isDone ? 'checkmark-circle-outline' : 'ellipse-outline'}
              size={22}
              color={isDone ? GN_ACCENTS.lime : INK_SURFACES.textMuted}
            />
            <View style={[layout.grow, styles.step]}>
              <FontScaleText style={type.body}>{copy(title)}</FontScaleText>
              <FontScaleText style={type.small}>{status}</FontScaleText>
            </View>
          </View>
        );
      })}
    </View>
  );
}

/** What the restore means for this phone: recorded hours again, or still a pause. */
export function RestoreOutcome({ restore, onOpenHours }: { restore: RecoveryRestore; onOpenHours?: () => void }) {
  const { copy } = useMobileCopy();
  const { event, content } = restore;
  if (event?.stage !== 'complete') {
    // The empty object covers the time before `content` is there: both values are then undefined
    // and no warning appears.
    const { capturePaused, heldFor } = content?.snapshot ?? {};
    // What a colleague or another company began is not this worker's to finish: its own text says so.
    return capturePaused && !heldFor ? (
      <CopyText testID="restore-capture-paused" style={type.warning}>
        Pontajul rămâne în pauză pe acest telefon până închei recuperarea sau anularea.
      </CopyText>
    ) : null;
  }
  // From here the stage is 'complete', which is what gives the event its receipt. A count of zero
  // interruptions shows no line, and without `onOpenHours` there is no button.
  return (
    <>
      {event.receipt.historicalInterruptions > 0 && (
        <IconLine
          icon="alert-circle-outline"
          text={copy('Turele vechi fără ieșire confirmată rămân de verificat în Ore. Nu le repornim.')}
        />
      )}
      {onOpenHours && (
        <Button testID="restore-hours" icon="time-outline" label={copy('Vezi orele mele')} onPress={onOpenHours} />
      )}
    </>
  );
}
