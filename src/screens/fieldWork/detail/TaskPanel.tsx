/*
 * Lays out what a worker does with a task: preparation, hours, photos, the next step, a note for a
 * pause or a blockage, and materials. Two sources decide what is drawn: the stored task, through
 * its status and block cause, and the actions object, which holds the drafts and the blocked flag.
 * The next step comes from primaryTaskAction and goes back to actions.submitPrimaryTaskAction on a
 * press. Hours, photos and note appear just while the task is being worked on, whereas the
 * preparation and the material buttons last until it is closed.
 */
import { router } from 'expo-router';
import { View } from 'react-native';
import { Button } from '@/components/Button';
import { MeantDay } from '@/components/fieldWork/EntryDay';
import { LucrareBeforeWork } from '@/components/fieldWork/lucrare/LucrareBeforeWork';
import { LucrareHoursField } from '@/components/fieldWork/lucrare/LucrareHoursField';
import { LucrarePhotoStrip } from '@/components/fieldWork/lucrare/LucrarePhotoStrip';
import { Banner, fieldLayout } from '@/components/fieldWork/pieces';
import { Heading } from '@/components/Heading';
import { LucrareMaterialsBlock } from '@/components/materials/LucrareMaterialsBlock';
import { TextField } from '@/components/TextField';
import { REPORT_EVENT } from '@/database/mobileAgentV1/states';
import { useMobileCopy } from '@/i18n';
import {
  fieldSubjectStatus,
  isClosedTaskStatus,
  type ShownSubject,
  taskBlockCause,
} from '@/services/fieldWork/fieldSubjects';
import { trimmedOrNull } from '@/utils/plainData';
import { BLOCK_LINES, primaryTaskAction } from './detailRules';
import { useReopened } from './useReopened';
import type { TaskActions } from './useTaskActions';

interface TaskPanelProps {
  task: ShownSubject;
  actions: TaskActions;
  isBusy: boolean;
}

const { card, pair } = fieldLayout;

export function TaskPanel({ task, actions, ...props }: TaskPanelProps) {
  const { copy, locale } = useMobileCopy();
  const { hours, photos, blocked, pendingStatus } = actions;
  // Changes when a report is opened again. Combined with the refused flag below, it becomes the
  // key of the hours field, so a refused report remounts that field and lets autoFocus act again.
  const turn = useReopened(REPORT_EVENT);
  // The card of the refused report is read after the form, and would push it out of sight.
  const reopened = pendingStatus.refused && turn;
  // What he adds now would be part of no report.
  const isBusy = props.isBusy || actions.isReporting;
  const { subjectId: taskId, projectId } = task.subject;
  const status = fieldSubjectStatus(task);
  const isOpen = !isClosedTaskStatus(status);
  // Both conditions are needed: the stored status can still say in_progress while actions already
  // reports the task as blocked, and the fields for hours, photos and notes must then disappear.
  const isAtWork = status === 'in_progress' && !blocked;
  const blockCause = taskBlockCause(task.payload);
  const blockLine = BLOCK_LINES[blockCause];
  // Null hides the button. That happens while actions.blocked is set, and also when
  // primaryTaskAction itself finds nothing to do, for instance for a task that waits for material.
  const step = blocked ? null : primaryTaskAction(task);
  // The open parameter tells the materials page which of its two purposes was pressed. The buttons
  // that call this are drawn only when the task has a projectId.
  const openMaterials = (open: 'request' | 'use') =>
    router.push({ pathname: '/materiale', params: { open, projectId, taskId } });
  // The hours field stays visible without a known day as long as something is typed, so that typed
  // hours do not vanish from view. An upload in progress disables the main button just for the
  // report step; accepting or starting a task does not wait for photos. The materials block gets
  // the block cause as its refreshKey, so a change from waiting_material to material_arrived hands
  // it a new key.
  return (
    <>
      {isOpen && <LucrareBeforeWork isDisabled={isBusy} locale={locale} {...actions.beforeWork} />}
      {isAtWork && <MeantDay earlierDay={hours.earlierDay} meant={hours.meant} onToday={actions.makeTodays} />}
      {isAtWork && (hours.day || hours.isTyped) && (
        <LucrareHoursField
          key={reopened}
          autoFocus={!!reopened}
          hours={hours.day}
          isDisabled={isBusy}
          onChangeText={hours.type}
          projectName={trimmedOrNull(task.payload.projectName)}
          value={hours.text}
        />
      )}
      {isAtWork && <LucrarePhotoStrip disabled={isBusy} required={actions.requiresPhoto} strip={photos} />}
      {blockLine && (
        <Banner
          icon={blockLine.waits ? 'time-outline' : 'checkmark-circle-outline'}
          isWarning={blockLine.waits}
          text={copy(blockLine.text)}
        />
      )}
      {step && (
        <Button
          icon={step.icon}
          isBusy={isBusy}
          isDisabled={step.eventType === REPORT_EVENT && photos.uploading}
          label={copy(step.label)}
          onPress={() => actions.submitPrimaryTaskAction(step)}
          size="lg"
        />
      )}
      {isAtWork && <NotePanel actions={actions} isBusy={isBusy} />}
      <LucrareMaterialsBlock taskId={taskId} refreshKey={blockCause} />
      {isOpen && !!projectId && (
        <View style={pair}>
          <Button label={copy('Cere material')} onPress={() => openMaterials('request')} isHalf variant="outline" />
          <Button label={copy('Am folosit material')} onPress={() => openMaterials('use')} isHalf variant="outline" />
        </View>
      )}
    </>
  );
}

/**
 * One note serves both buttons, but with different demands: a pause can be sent with an empty
 * note, while a blockage needs at least one non-blank character to say what stands in the way.
 */
function NotePanel({ actions, isBusy }: Omit<TaskPanelProps, 'task'>) {
  const { copy } = useMobileCopy();
  const title = copy('Observație sau blocaj');
  return (
    <View style={card}>
      <Heading text={title} />
      <TextField
        accessibilityLabel={title}
        isDisabled={isBusy}
        maxLength={2000}
        multiline
        onChangeText={actions.setNote}
        placeholder={copy('Descrie ce te împiedică…')}
        value={actions.note}
      />
      <View style={pair}>
        <Button isDisabled={isBusy} label={copy('Pun pe pauză')} onPress={actions.pause} isHalf variant="secondary" />
        <Button
          isDisabled={isBusy || !actions.note.trim()}
          label={copy('Raportez blocaj')}
          onPress={actions.block}
          isHalf
          variant="secondary"
        />
      </View>
    </View>
  );
}
