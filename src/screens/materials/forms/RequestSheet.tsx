/*
 * Draws the sheet in which a worker asks for material, with useRequestForm as the owner of what is
 * written. While the draft is null the sheet gets no body; a draft with a submission is shown as
 * fixed text, and one without gets the fields. The fields hand their changes to the form's
 * functions, and the new draft comes down again as `value`, so no state is kept here.
 */
import { View } from 'react-native';
import { AccordionItem } from '@/components/Accordion';
import { EntryDay } from '@/components/fieldWork/EntryDay';
import { Choices } from '@/components/fieldWork/pieces';
import { MaterialCatalogPicker } from '@/components/materials/MaterialCatalogPicker';
import { materialSheetStyles as styles } from '@/components/materials/materialSheetStyles';
import { type } from '@/components/pageStyles';
import { TextField } from '@/components/TextField';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { LONGEST_NOTES, type MaterialRequestDraft, URGENCIES } from '@/services/materials/drafts/requestDraft';
import { FormSheet, type MaterialSheetProps, SiteChips, TaskChips } from './FormParts';
import { unitsFor } from './formRules';
import { type RequestForm, useRequestForm } from './useRequestForm';

/**
 * Looked up by the draft's urgency and then passed through `copy`, in both bodies: a member of
 * URGENCIES without an entry here would have no text. 'critical' is drawn as `copy('Critic')`.
 */
const URGENCY_WORDS = { normal: 'Normal', urgent: 'Urgent', critical: 'Critic' };

export function RequestSheet({ visible, onClose, ...props }: MaterialSheetProps) {
  // Runs also while the sheet is not visible, so a request whose sending was cut short can go on
  // without being opened.
  const form = useRequestForm(props);
  const { value } = form.draft;
  return (
    <FormSheet
      {...{ form, visible, onClose }}
      title="Cerere nouă"
      savedTitle="Salvată pe telefon"
      savedText="Cererea este salvată pe telefon și se trimite automat. Nu avem încă confirmarea primirii."
      failure="Cererea nu a putut fi salvată pe telefon. Încearcă din nou."
      label="Trimite cererea"
      accessibilityLabel="Trimite cererea de materiale"
      labelAgain="Reia aceeași cerere"
      hint="Se trimite singură când ai net. Vezi statusul aici."
    >
      {value?.submission && <Prepared value={value} form={form} />}
      {value && !value.submission && <RequestFields value={value} form={form} onLeave={onClose} />}
    </FormSheet>
  );
}

/**
 * `value` is passed beside `form` because `form.draft.value` may be null: RequestSheet has checked
 * it already, and neither body needs to do so again.
 */
interface FieldsProps {
  value: MaterialRequestDraft;
  form: RequestForm;
}

/** A request that was being saved when something failed: it can only go on as it is. */
function Prepared({ value, form }: FieldsProps) {
  const { copy } = useMobileCopy();
  const { materialName, quantity, unit, urgency, notes } = value;
  // Found by id in the form's list, which can hold the entry's own site besides the offered ones.
  // Without a match only the name is left out.
  const site = form.sites.projects.find(({ id }) => id === form.siteId);
  return (
    <View style={styles.group}>
      <CopyText style={type.warning}>Înregistrarea pregătită se reîncearcă folosind aceleași date.</CopyText>
      <FontScaleText style={type.strong}>{`${materialName} · ${quantity} ${unit}`}</FontScaleText>
      <FontScaleText style={type.body}>{`${copy('Prioritate')}: ${copy(URGENCY_WORDS[urgency])}`}</FontScaleText>
      {!!notes && <FontScaleText style={type.body}>{notes}</FontScaleText>}
      {site && <FontScaleText style={type.muted}>{site.name}</FontScaleText>}
    </View>
  );
}

/**
 * The unit chips come from unitsFor: 'kg' gives the six fixed units, while 'mc' is added as a
 * seventh, so that the chosen unit has a chip to mark.
 */
function RequestFields({ value, form, onLeave }: FieldsProps & { onLeave(): void }) {
  const { copy } = useMobileCopy();
  // The form's `edit` rather than the editor's `update`: it also holds the details open, so that
  // clearing the notes does not fold them away while the worker is writing.
  const { edit } = form;
  const { materialName, materialId, unit } = value;
  return (
    <>
      <CopyText style={type.muted}>Cererea ajunge direct la responsabilul tău.</CopyText>
      <EntryDay meant={form.meant} onToday={form.makeTodays} />
      <SiteChips form={form} label={copy('Pentru ce loc de muncă?')} onLeave={onLeave} />
      <TaskChips form={form} />
      <MaterialCatalogPicker
        label={copy('Ce + cât')}
        value={{ name: materialName, materialId, unit }}
        onChange={form.pick}
      >
        <TextField
          placeholder={copy('cât?')}
          accessibilityLabel={copy('Cantitate')}
          keyboardType="decimal-pad"
          maxLength={16}
          value={value.quantity}
          onChangeText={(quantity) => edit({ quantity })}
        />
      </MaterialCatalogPicker>
      <Choices
        label={copy('Unitatea de măsură')}
        chosen={unit}
        onChoose={form.chooseUnit}
        options={unitsFor(unit).map((one) => ({
          value: one,
          text: one,
          accessibilityLabel: copy('Unitate {{unit}}', { unit: one }),
        }))}
      />
      <AccordionItem title={copy('Detalii (opțional)')} active={form.showsDetails} onToggle={form.toggleDetails}>
        <View style={styles.form}>
          <Choices
            label={copy('Prioritate')}
            chosen={value.urgency}
            onChoose={(urgency) => edit({ urgency })}
            options={URGENCIES.map((urgency) => ({ value: urgency, text: copy(URGENCY_WORDS[urgency]) }))}
          />
          <TextField
            multiline
            accessibilityLabel={copy('Detalii (opțional)')}
            maxLength={LONGEST_NOTES}
            value={value.notes}
            onChangeText={(notes) => edit({ notes })}
          />
        </View>
      </AccordionItem>
    </>
  );
}
