/*
 * Draws the card with what a worker should know before starting: the planned time, the task that
 * this one waits for, a risk line and a list of steps to tick. Ticks change in the shared `ticks`
 * object first and reach `onSaveSteps` only with the save button. Whether the steps can be edited
 * is settled once, in `canEdit`, and the rows, the button and the status line all follow it. The
 * card disappears when there is neither content nor a status to show.
 */
import { View } from 'react-native';
import type { StepTicks } from '@/hooks/fieldWork/useStepTicks';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useMobileCopy } from '@/i18n';
import {
  lucrareHasBeforeWork,
  lucrarePlannedLine,
  lucrareRiskLine,
  stepsStatusLine,
} from '@/services/fieldWork/tasks/beforeWork';
import type { TaskFieldContext } from '@/services/fieldWork/tasks/taskContext';
import type { TaskStepItem, TaskSteps, TaskStepsView } from '@/services/fieldWork/tasks/taskSteps';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { Button } from '../../Button';
import { Heading } from '../../Heading';
import { Icon } from '../../Icon';
import { Pressable } from '../../Pressable';
import { layout, type } from '../../pageStyles';
import { TextLink } from '../../TextLink';
import { FontScaleText } from '../../text';
import { fieldLayout, IconLine } from '../pieces';

interface LucrareBeforeWorkProps {
  context: TaskFieldContext<TaskSteps | null>;
  locale: string;
  /**
   * Gets the full list of ticked ids, not just the changed ones. Without it the steps are plain
   * text and nothing can be ticked or saved.
   */
  onSaveSteps?(checkedIds: string[]): Promise<unknown>;
  stepsState?: TaskStepsView;
  ticks: StepTicks;
  /**
   * Makes the status line a warning, but is not itself the text shown: that comes from
   * `stepsStatusLine`.
   */
  stepsError?: string | null;
  onCheckSteps?(): void;
  /** While the task's report is handed in. */
  isDisabled?: boolean;
}

export function LucrareBeforeWork(props: LucrareBeforeWorkProps) {
  const { context, locale, onSaveSteps, stepsState, ticks, stepsError, onCheckSteps, isDisabled } = props;
  const { copy } = useMobileCopy();
  const { waitsFor, ssm, steps } = context;
  // A lock of the card's own: while a save runs, the rows are disabled, so the ticks can't change
  // under the list being sent.
  const saving = useOneAtATime();
  // Needs a save callback and no report being handed in. An absent `stepsState` counts as
  // editable; only an explicit false from it locks the rows.
  const canEdit = !!onSaveSteps && !isDisabled && (stepsState?.editable ?? true);
  // Unsaved ticks are reported to the status line only while they can still be saved; in a locked
  // card they are left out.
  const status = stepsStatusLine(stepsState, stepsError, canEdit && ticks.isDirty);
  // A status alone is enough to keep the card, so an error or a loading message isn't lost when
  // there is no other content. The return must stay below the hooks, which have to run on each
  // render.
  if (!lucrareHasBeforeWork(context) && !status) return null;

  const planned = lucrarePlannedLine(context, locale);
  // Decides about the check link: it is hidden while the steps are loading or when there are none.
  // In 'pending' it offers to check the state, otherwise to refresh the list.
  const phase = stepsState?.phase;
  return (
    <View style={fieldLayout.card}>
      <Heading text={copy('Înainte de lucru')} />
      {planned && <IconLine icon="calendar-outline" text={planned} />}
      {waitsFor?.accepted && (
        <IconLine
          icon="checkmark-circle-outline"
          text={copy('„{{title}}” e gata: poți începe.', { title: waitsFor.title })}
        />
      )}
      {waitsFor && !waitsFor.accepted && (
        <IconLine
          icon="hourglass-outline"
          isWarning
          text={copy('Începe după „{{title}}”, care nu e gata încă.', { title: waitsFor.title })}
        />
      )}
      {ssm && <IconLine icon="warning-outline" isWarning text={lucrareRiskLine(ssm)} />}
      {steps && (
        <View>
          <FontScaleText accessibilityRole="header" style={type.strong}>
            {copy('Pași: {{name}}', { name: steps.name })}
          </FontScaleText>
          {steps.items.map((item) => (
            <StepRow
              key={item.id}
              item={item}
              isTicked={ticks.ids.includes(item.id)}
              isDisabled={!canEdit || saving.isBusy}
              onToggle={onSaveSteps && (() => ticks.toggle(item))}
            />
          ))}
        </View>
      )}
      {canEdit && ticks.isDirty && (
        <Button
          icon="save-outline"
          isBusy={saving.isBusy}
          label={copy(saving.isBusy ? 'Se salvează…' : 'Salvează pașii')}
          onPress={() => saving.run(() => onSaveSteps(ticks.ids))}
          variant="secondary"
        />
      )}
      {status && (
        <View accessibilityLiveRegion="polite">
          <IconLine icon={status.icon} isWarning={!!stepsError} text={copy(status.text)} />
          {onCheckSteps && phase !== 'loading' && phase !== 'none' && (
            <TextLink
              iconBefore="refresh"
              label={copy(phase === 'pending' ? 'Verifică starea' : 'Actualizează lista')}
              onPress={onCheckSteps}
            />
          )}
        </View>
      )}
    </View>
  );
}

/**
 * One step, as a checkbox or as read-only text. Without `onToggle` there is no checked state to
 * announce, so the spoken label begins with 'bifat' or 'nebifat' instead. A ticked step that is
 * disabled keeps its tick icon but loses the lime colour.
 */
function StepRow(props: { item: TaskStepItem; isTicked: boolean; isDisabled: boolean; onToggle?(): void }) {
  const { item, isTicked, isDisabled, onToggle } = props;
  const { copy } = useMobileCopy();
  // Empty for an optional step, so it can be appended to both the spoken and the visible text
  // without a check.
  const remark = item.required ? ` · ${copy('obligatoriu')}` : '';
  const spoken = item.text + remark;
  return (
    <Pressable
      accessibilityRole={onToggle ? 'checkbox' : 'text'}
      accessibilityLabel={onToggle ? spoken : `${copy(isTicked ? 'bifat' : 'nebifat')}, ${spoken}`}
      aria-checked={onToggle && isTicked}
      disabled={isDisabled}
      onPress={onToggle}
      style={({ pressed }) => [layout.target, layout.row, { paddingVertical: 6 }, pressed && layout.pressed]}
    >
      <Icon
        name={isTicked ? 'checkmark-circle' : 'ellipse-outline'}
        size={26}
        color={isTicked && !isDisabled ? GN_ACCENTS.lime : INK_SURFACES.textMuted}
      />
      <FontScaleText style={[type.body, layout.grow]}>
        {item.text}
        <FontScaleText style={type.small}>{remark}</FontScaleText>
      </FontScaleText>
    </Pressable>
  );
}
