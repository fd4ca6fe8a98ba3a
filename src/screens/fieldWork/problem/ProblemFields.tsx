/*
 * Renders the report's questions apart from the site: texts, severity, category, whether work is
 * blocked, and an optional task. It keeps no state; values are read from the form's draft and
 * changes go back through `edit`, or through `chooseTask` for the task. One `isLocked` flag
 * freezes the text fields and the choices alike.
 */
import { Choices } from '@/components/fieldWork/pieces';
import { type } from '@/components/pageStyles';
import { TextField } from '@/components/TextField';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import {
  ISSUE_CATEGORIES,
  ISSUE_CATEGORY_CAPTIONS,
  ISSUE_SEVERITIES,
  ISSUE_SEVERITY_CAPTIONS,
  ISSUE_TEXT_LIMITS,
} from '@/services/fieldWork/issues/draft';
import { offeredTasks } from './problemRules';
import type { ProblemForm } from './useProblemForm';

export function ProblemFields({ form }: { form: ProblemForm }) {
  const { copy } = useMobileCopy();
  const { edit, isLocked, taskChoices, taskId } = form;
  // May be undefined, for which the reads below allow: the texts show empty and no severity,
  // category or blocking answer is marked.
  const draft = form.draft.value;
  // Builds the shared props of a text field from its name, so limit, value and draft key cannot
  // drift apart. The `''` fallback keeps the input controlled when the draft has no value.
  const text = (name: keyof typeof ISSUE_TEXT_LIMITS) => ({
    editable: !isLocked,
    maxLength: ISSUE_TEXT_LIMITS[name],
    // Only the typed field is passed: a change in the title field calls `edit({ title: typed })`.
    onChangeText: (typed: string) => edit({ [name]: typed }),
    value: draft?.[name] ?? '',
  });
  // For `blocksWork`, `false` is a real answer and differs from undefined, so "Nu" is not marked
  // before there is a value. For the task, `null` stands for "Nu". The task picker also appears
  // when no tasks are offered but one is kept: with `tasks` empty and `taskId` set, hiding it
  // would leave no way to detach that task. The warning below separates a check still in progress
  // from a task that could not be confirmed.
  return (
    <>
      <TextField label={copy('Titlu scurt')} placeholder={copy('Ex: Lipsă protecție la gol')} {...text('title')} />
      <TextField
        label={copy('Ce s-a întâmplat?')}
        multiline
        placeholder={copy('Descrie suficient pentru ca responsabilul să poată acționa…')}
        {...text('description')}
      />
      <Choices
        chosen={draft?.severity}
        isDisabled={isLocked}
        label={copy('Severitate')}
        onChoose={(severity) => edit({ severity })}
        options={ISSUE_SEVERITIES.map((value) => ({ value, text: copy(ISSUE_SEVERITY_CAPTIONS[value]) }))}
      />
      <Choices
        chosen={draft?.category}
        isDisabled={isLocked}
        label={copy('Ce fel de problemă?')}
        onChoose={(category) => edit({ category })}
        options={ISSUE_CATEGORIES.map((value) => ({ value, text: copy(ISSUE_CATEGORY_CAPTIONS[value]) }))}
      />
      <Choices
        chosen={draft?.blocksWork}
        isDisabled={isLocked}
        label={copy('Oprește lucrul?')}
        onChoose={(blocksWork) => edit({ blocksWork })}
        options={[
          { value: false, text: copy('Nu') },
          { value: true, text: copy('Da, nu se poate lucra'), isWarning: true },
        ]}
      />
      <TextField label={copy('Unde anume? (opțional)')} placeholder={copy('Ex: etaj 2, baia')} {...text('location')} />
      {(taskChoices.tasks.length > 0 || taskId !== null) && (
        <Choices
          chosen={taskId}
          isDisabled={isLocked}
          label={copy('Privește o lucrare? (opțional)')}
          onChoose={form.chooseTask}
          options={[
            { value: null, text: copy('Nu') },
            ...offeredTasks(taskChoices, taskId).map(({ id, title }) => ({ value: id, text: title })),
          ]}
        />
      )}
      {!form.isTaskConfirmed && (
        <FontScaleText style={type.warning}>
          {copy(
            taskChoices.state === 'loading'
              ? 'Se verifică lucrarea păstrată în raport…'
              : 'Lucrarea păstrată nu este confirmată. Alege o lucrare din listă sau „Nu”; textul raportului rămâne păstrat.',
          )}
        </FontScaleText>
      )}
    </>
  );
}
