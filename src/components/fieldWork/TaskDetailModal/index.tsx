/*
 * Shows one task in a sheet and offers the step that its status allows: start it, prepare a
 * report, or just read where it stands. The outer component decides whether there is a sheet at
 * all and to whom it belongs; the inner one gets its state and actions from useTaskSheet and hands
 * them on to the parts. Badges, buttons and banners go by the status from that hook and not by the
 * one on the task row, so they agree with one another.
 */
import { StyleSheet, View } from 'react-native';
import { useReadOnSight } from '@/hooks/useReadOnSight';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { useMobileCopy } from '@/i18n';
import { isClosedTaskStatus, showsReworkNote } from '@/services/fieldWork/fieldSubjects';
import { finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import { AuroraRule } from '../../Aurora';
import { Button } from '../../Button';
import { StatusBadge } from '../../hours/StatusBadge';
import { Modal } from '../../Modal';
import { TITLE_SCALE, type } from '../../pageStyles';
import { CopyText, FontScaleText } from '../../text';
import { LucrareBeforeWork } from '../lucrare/LucrareBeforeWork';
import { LucrareReviewNote } from '../lucrare/LucrareReviewNote';
import { Banner, FactRow, fieldLayout } from '../pieces';
import { TaskPendingStatus } from '../TaskPendingStatus';
import { ReportForm } from './ReportForm';
import { canStart, taskBadges, taskFacts, type WorkerTaskRow } from './taskFacts';
import { type TaskSheetProps, useTaskSheet } from './useTaskSheet';

export type { WorkerTaskRow };

/**
 * The task may be null here but not in TaskSheetProps, so callers can keep the modal mounted with
 * nothing opened.
 */
type TaskDetailModalProps = Omit<TaskSheetProps, 'task'> & { isOpen: boolean; task: WorkerTaskRow | null };

/** Starts a task and reports it. */
export function TaskDetailModal({ isOpen, task, ...props }: TaskDetailModalProps) {
  const { companyId, workerId } = useSessionOwner();
  // Returning null unmounts TaskSheet, so its hooks run only while a task is open, and its
  // component state starts afresh at the next opening.
  if (!isOpen || !task) return null;
  // Another company, worker or task gives another key, and React then builds a new sheet instead
  // of carrying a half-written report over. Stringifying the array keeps the parts apart: "a" with
  // "bc" and "ab" with "c" would be the same if simply joined.
  return <TaskSheet key={JSON.stringify([companyId, workerId, task._id])} task={task} {...props} />;
}

function TaskSheet(props: TaskSheetProps) {
  const { task } = props;
  const { copy, locale } = useMobileCopy();
  const sheet = useTaskSheet(props);
  const { status, blocked } = sheet;
  // Called in the inner component, so a task counts as seen only when its sheet is really open.
  useReadOnSight([task._id]);
  const description = trimmedOrNull(task.description);
  // The flag blocked is not the status "blocked": the flag takes away the start and report
  // buttons, the status shows a banner. Example: in_progress without the flag offers the report
  // button; once isReporting is true that button goes and the form appears at the end of the
  // sheet. The form hangs on isReporting alone and bars sending by the flag itself.
  return (
    <Modal dark isOpen onClose={sheet.close} size="xl" title={copy('Detalii lucrare')}>
      <View style={styles.body}>
        <View style={fieldLayout.pair}>
          {taskBadges(status, task.priority).map((badge) => (
            <StatusBadge key={badge.label} {...badge} />
          ))}
        </View>
        <FontScaleText accessibilityRole="header" maxFontSizeMultiplier={TITLE_SCALE} style={styles.title}>
          {task.title}
        </FontScaleText>
        {description && <FontScaleText style={type.muted}>{description}</FontScaleText>}
        <AuroraRule />
        {taskFacts(task, locale).map((fact) => (
          <FactRow key={fact.label} {...fact} />
        ))}
        {showsReworkNote(status, task.completionReviewNote) && (
          <LucrareReviewNote
            locale={locale}
            note={String(task.completionReviewNote)}
            reviewedAt={finiteOrNull(task.completionReviewedAt)}
          />
        )}
        {!isClosedTaskStatus(status) && (
          <LucrareBeforeWork isDisabled={sheet.isBusy} locale={locale} {...sheet.beforeWork} />
        )}
        <TaskPendingStatus {...sheet.pendingStatus} onReopened={sheet.openReport} />
        {canStart(status) && !blocked && (
          <Button icon="play" isBusy={sheet.isBusy} label={copy('Începe lucrarea')} onPress={sheet.start} />
        )}
        {status === 'in_progress' && !sheet.isReporting && !blocked && (
          <Button icon="document-text-outline" label={copy('Pregătește raportul')} onPress={sheet.openReport} />
        )}
        {status === 'completion_submitted' && (
          <Banner icon="time-outline" text={copy('Raport trimis spre verificare')}>
            <CopyText style={type.small}>Șeful de șantier va confirma lucrarea sau va cere clarificări.</CopyText>
          </Banner>
        )}
        {status === 'completed' && <Banner icon="checkmark-done" text={copy('Lucrare terminată')} />}
        {status === 'blocked' && <Banner icon="alert-circle-outline" isWarning text={copy('Lucrare oprită')} />}
        {sheet.isReporting && <ReportForm projectName={trimmedOrNull(task.projectName)} sheet={sheet} />}
      </View>
    </Modal>
  );
}

/**
 * The sizes come after the spread, so they replace those of the shared title style.
 */
const styles = StyleSheet.create({
  body: { gap: 14, paddingVertical: 12 },
  title: { ...type.title, fontSize: 24, lineHeight: 31 },
});
