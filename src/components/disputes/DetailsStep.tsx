/*
 * Shows the part of the dispute form that follows the choice of day and problem. The dispute type
 * selects the questions, then come the description and the button that sends. No entered value is
 * kept here: the fields are read from the form, and edits go back through change or chooseProject.
 * Sending and stepping back are the form's work too.
 */
import { useRef } from 'react';
import { type TextInput, View } from 'react-native';
import type { DisputeFormState } from '@/hooks/disputes/useDisputeForm';
import { useMobileCopy } from '@/i18n';
import type { DisputeType } from '@/services/submissions';
import { DISPUTE_QUESTIONS, MAX_DISPUTE_MESSAGE } from '@/services/submissions/disputeForm';
import { disputeTypeLabel } from '@/utils/disputeTypeLabel';
import { Button } from '../Button';
import { Heading } from '../Heading';
import { type } from '../pageStyles';
import { TextField } from '../TextField';
import { TextLink } from '../TextLink';
import { CopyText, FontScaleText } from '../text';
import { fullDayText } from './dayText';
import { DayWarning, DurationInput, ProjectPicker, TimeInput } from './fields';

interface DetailsStepProps {
  form: DisputeFormState;
  disputeType: DisputeType;
}

export function DetailsStep({ form, disputeType }: DetailsStepProps) {
  const { copy } = useMobileCopy();
  // Lets the duration input pass the focus on to the description, which stands further down.
  const description = useRef<TextInput>(null);
  // change takes only the field that was edited, for example { arrival }, not the whole set.
  const { fields, change, isBusy } = form;
  const asks = DISPUTE_QUESTIONS[disputeType];
  // Alters the wording of the two time labels and nothing else; this component does not check
  // whether times were given.
  const areTimesOptional = disputeType === 'missing_entry';
  // The counter shows the length as typed, spaces included: 21 characters read as 21/500. That 500
  // is written into the text, while the field's limit comes from MAX_DISPUTE_MESSAGE, so both must
  // change together. An invalid duration switches the send button off, whereas a day error only
  // puts a warning above it.
  return (
    <>
      <TextLink
        label={copy('Schimbă ziua sau problema')}
        iconBefore="chevron-back"
        isDisabled={isBusy}
        onPress={form.backToType}
      />
      <View>
        <Heading text={copy(disputeTypeLabel(disputeType))} />
        <FontScaleText style={type.muted}>{fullDayText(fields.day)}</FontScaleText>
      </View>
      {asks.project && <ProjectPicker selectedId={fields.claimedProjectId} onSelect={form.chooseProject} />}
      {asks.duration && (
        <DurationInput
          value={fields.duration}
          isInvalid={form.isDurationInvalid}
          isOfMissingHours={disputeType === 'missing_hours'}
          recordedHours={form.recordedHours}
          onChange={(duration) => change({ duration })}
          onNext={() => description.current?.focus()}
        />
      )}
      {asks.times && (
        <>
          <TimeInput
            label={copy(areTimesOptional ? 'La ce oră ai ajuns? (opțional)' : 'La ce oră ai ajuns?')}
            value={fields.arrival}
            onChange={(arrival) => change({ arrival })}
          />
          <TimeInput
            label={copy(areTimesOptional ? 'La ce oră ai plecat? (opțional)' : 'La ce oră ai plecat?')}
            value={fields.departure}
            onChange={(departure) => change({ departure })}
          />
        </>
      )}
      <TextField
        ref={description}
        multiline
        numberOfLines={4}
        maxLength={MAX_DISPUTE_MESSAGE}
        label={copy('Descrie problema')}
        placeholder={copy('Ex.: Am ajuns la 7:00, dar pontajul a pornit la 7:30, din cauza…')}
        description={copy('{{count}}/500 (min. 10 caractere)', { count: fields.message.length })}
        value={fields.message}
        onChangeText={(message) => change({ message })}
      />
      {form.hasDayError && <DayWarning />}
      <CopyText style={type.small}>Trimiți o cerere de verificare. Orele nu se modifică automat.</CopyText>
      <Button
        icon="arrow-up"
        isBusy={isBusy}
        label={copy(isBusy ? 'Se trimite…' : 'Trimite contestația')}
        isDisabled={form.isDurationInvalid}
        onPress={form.submit}
      />
    </>
  );
}
