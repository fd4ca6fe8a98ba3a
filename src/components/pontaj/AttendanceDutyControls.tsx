/*
 * Shows the published hours of a shift and, while one is open, the buttons to resume, go on or
 * finish. useDutyControls supplies the prompt and carries out resume and confirm; finishing is
 * handed to the caller through onFinish. The describe functions turn the prompt into text, and
 * what they return also decides how the row is laid out.
 */
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import type { ReadState } from '@/services/foundation/readState';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { Button } from '../Button';
import { Icon } from '../Icon';
import { layout, type } from '../pageStyles';
import { FontScaleText } from '../text';
import { DUTY_TEXTS, describeContinuation, describeObstacle, describeSchedule } from './dutyPrompt';
import { useDutyControls } from './useDutyControls';

interface AttendanceDutyControlsProps {
  /** A shift is open. */
  active: boolean;
  projectId?: string;
  manualStartAvailable?: boolean;
  /** Of the settings and of what else decides about a start. */
  state: ReadState;
  onFinish(): void;
  disabled?: boolean;
}

/** The published hours, and the worker's word at their end: going on, or done. */
export function AttendanceDutyControls({
  active,
  projectId,
  manualStartAvailable = true,
  state,
  onFinish,
  disabled = false,
}: AttendanceDutyControlsProps) {
  const { prompt, native, isBusy, message, resume, confirm } = useDutyControls(active, projectId);
  // False while no shift is open, so neither this text nor the obstacle is drawn then.
  const continuation = active && describeContinuation(prompt, native);
  const obstacle = active && describeObstacle(prompt);
  // The question is put only near the end of the hours, and goes away once it is answered. After a
  // stop the resume button takes its place, so the two are not shown together.
  const offersToGoOn = !prompt.stopped && prompt.nearBoundary && !prompt.confirmed;
  // Shared by the three buttons. The confirm button sets isDisabled again after the spread,
  // because it must also wait for canContinue: near the boundary without it, the button is visible
  // but cannot be pressed.
  const button = { isDisabled: isBusy || disabled, size: 'sm', style: styles.button } as const;
  return (
    <View style={styles.controls} testID="attendance-duty-controls">
      <View style={styles.schedule}>
        <Icon name="calendar-clear-outline" size={16} color={INK_SURFACES.textMuted} />
        <FontScaleText style={[type.small, layout.grow]} testID="attendance-published-schedule">
          {describeSchedule(prompt, manualStartAvailable, state)}
        </FontScaleText>
      </View>
      {!!continuation && <FontScaleText style={[type.body, styles.line]}>{continuation}</FontScaleText>}
      {active && (
        <View style={[styles.buttons, (prompt.stopped || offersToGoOn || !!continuation) && styles.line]}>
          {prompt.stopped && (
            <Button {...button} label={DUTY_TEXTS.resume} onPress={resume} testID="attendance-resume-work" />
          )}
          {offersToGoOn && (
            <Button
              {...button}
              isDisabled={button.isDisabled || !prompt.canContinue}
              label={DUTY_TEXTS.confirm}
              onPress={confirm}
              testID="attendance-continue-work"
              variant="outline"
            />
          )}
          <Button
            {...button}
            label={DUTY_TEXTS.finish}
            onPress={onFinish}
            testID="attendance-finish-work"
            // Whoever presses the green one and goes home must not have hours until the evening.
            variant={offersToGoOn ? 'primary' : 'outline'}
          />
        </View>
      )}
      {!!obstacle && <FontScaleText style={[type.small, styles.line]}>{obstacle}</FontScaleText>}
      {isBusy && <ActivityIndicator color={GN_ACCENTS.steel} size="small" style={styles.line} />}
      {!!message && (
        <FontScaleText accessibilityLiveRegion="polite" style={[type.body, styles.line]}>
          {message}
        </FontScaleText>
      )}
    </View>
  );
}

/**
 * The container wraps, so an item with the full width of 'line' gets a row of its own. The buttons
 * take it only when there is more than one of them or a continuation text; a lone finish button
 * stays next to the schedule.
 */
const styles = StyleSheet.create({
  // A single button stands beside the schedule, and leaves the room to the shift below.
  controls: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: 10, paddingHorizontal: 4 },
  schedule: { flexDirection: 'row', alignItems: 'center', gap: 8, flexGrow: 1, flexShrink: 1, flexBasis: 150 },
  line: { width: '100%' },
  buttons: { flexDirection: 'row', gap: 10 },
  button: { flexGrow: 1, flexShrink: 1 },
});
