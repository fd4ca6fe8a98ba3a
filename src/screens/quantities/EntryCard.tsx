/*
 * Draws the form for one chosen line: progress so far, quantity, correction switch, day, note,
 * photos and save. Its inputs are controlled: edits go out through functions on `screen`, and the
 * values come back in `form`. The verdicts on them, such as rounding, limits and whether saving is
 * allowed, arrive ready in `assessment`, so a change to those rules does not belong here.
 */
import { View } from 'react-native';
import { Button } from '@/components/Button';
import { ChoiceRow } from '@/components/ChoiceRow';
import { Choices, fieldLayout } from '@/components/fieldWork/pieces';
import { materialSheetStyles } from '@/components/materials/materialSheetStyles';
import { layout, type } from '@/components/pageStyles';
import { TextField } from '@/components/TextField';
import { TextLink } from '@/components/TextLink';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { dayWords, devizUnitWords, quantityWords } from '@/services/worksiteQuantities/quantityRules';
import { PhotoPicker } from './PhotoPicker';
import { type Assessment, REASON_TOO_SHORT } from './quantityForm';
import type { QuantitiesState } from './useQuantities';

/**
 * `screen` has an `assessment` too, but it can be null there. The caller passes the one it has
 * already checked, so the card reads it without guards.
 */
interface EntryCardProps {
  screen: QuantitiesState;
  assessment: Assessment;
}

/** How much was done on the chosen line. */
export function EntryCard({ screen, assessment }: EntryCardProps) {
  const { copy } = useMobileCopy();
  // `isSaving` swaps the button's label for its busy state, while `isDisabled` depends on
  // `canSave` alone. Going over the estimate shows a warning whose text says the entry is still
  // saved.
  const { form, change, isSaving } = screen;
  // `waiting` is tested against zero, not for being positive, so a negative sum shows as well.
  // `delta` can be null, hence the check before `Math.abs`, which drops the sign and leaves the
  // size of the change.
  const { line, done, waiting, delta } = assessment;
  const { lineCode, description, unit, unitMultiplier, contractedMilli } = line;
  // Formats figures in the line's own unit and multiplier. The deviz row bypasses it, passing an
  // empty unit and no multiplier, because it prints the deviz unit separately after the × sign.
  // That row appears for a multiplier of 100, say, but not for 1, where it would add nothing.
  const words = (milli: number) => quantityWords(milli, unit, unitMultiplier);
  // Built once and placed by mode: above the day for a correction, where it asks for the reason,
  // and after the day otherwise. Flipping the switch moves it to another slot, so React mounts it
  // anew; the typed text survives because it lives in `form.note`.
  const note = <NoteField screen={screen} assessment={assessment} />;
  return (
    <View style={fieldLayout.card} testID="quantities-chosen">
      <View style={layout.row}>
        <FontScaleText style={[type.kicker, layout.grow]}>{lineCode}</FontScaleText>
        <TextLink label={copy('Schimbă')} accessibilityLabel={copy('Alege alt articol')} onPress={screen.dropLine} />
      </View>
      <FontScaleText style={type.heading}>{description}</FontScaleText>
      <FontScaleText style={type.small}>
        {copy('Executat {{done}} din {{total}}', { done: words(done), total: words(contractedMilli) })}
      </FontScaleText>
      {waiting !== 0 && (
        <FontScaleText style={type.small}>
          {copy('Din care {{quantity}} așteaptă pe telefon.', { quantity: words(waiting) })}
        </FontScaleText>
      )}

      <TextField
        accessibilityLabel={copy('Cantitatea în {{unit}}', { unit })}
        error={assessment.problem ? copy(assessment.problem) : undefined}
        keyboardType="decimal-pad"
        label={copy(form.isCorrection ? 'Cât scazi ({{unit}})' : 'Cât ai făcut ({{unit}})', { unit })}
        maxLength={16}
        onChangeText={(text) => change({ text })}
        placeholder={copy('de exemplu 12,5')}
        value={form.text}
      />
      {delta !== null && unitMultiplier > 1 && (
        <FontScaleText style={type.small}>
          {copy('În deviz: {{value}} × {{unit}}', {
            value: quantityWords(Math.abs(delta), ''),
            unit: devizUnitWords(unit, unitMultiplier),
          })}
        </FontScaleText>
      )}
      {assessment.isRounded && (
        <FontScaleText style={type.small}>{copy('Rotunjit la precizia devizului.')}</FontScaleText>
      )}
      {assessment.isBelowZero && (
        <FontScaleText accessibilityLiveRegion="polite" style={materialSheetStyles.error}>
          {copy('Corecția scade mai mult decât s-a notat pe articol ({{done}}).', { done: words(done) })}
        </FontScaleText>
      )}
      {assessment.isOverEstimate && (
        <FontScaleText accessibilityLiveRegion="polite" style={type.warning}>
          {copy('Trece peste cantitatea din deviz. Se salvează; biroul vede diferența.')}
        </FontScaleText>
      )}
      <ChoiceRow
        kind="switch"
        label={copy('Corecție: scade din ce s-a notat')}
        isChosen={form.isCorrection}
        onPress={() => change({ isCorrection: !form.isCorrection })}
      />
      {form.isCorrection && note}
      <Choices
        label={copy('Ziua')}
        options={screen.days.map((day) => {
          // The same words serve as the visible text and inside the spoken label, while the
          // option's value stays the raw day key that `chooseDay` receives.
          const text = copy(dayWords(day));
          return { value: day, text, accessibilityLabel: copy('Ziua {{day}}', { day: text }) };
        })}
        chosen={form.dayKey}
        onChoose={screen.chooseDay}
      />
      {!form.isCorrection && note}
      <PhotoPicker
        uris={form.photoUris}
        isPicking={screen.isPicking}
        onAdd={screen.addPhotos}
        onRemove={(uri) => screen.dropPhotos([uri])}
      />
      <Button
        accessibilityLabel={copy('Salvează cantitatea')}
        isBusy={isSaving}
        isDisabled={!assessment.canSave}
        label={isSaving ? undefined : copy('Salvează cantitatea')}
        onPress={screen.save}
      />
      <FontScaleText style={type.small}>
        {copy(
          form.refused
            ? 'Se salvează pe telefon în locul celei refuzate și pleacă singură când ai semnal.'
            : 'Se salvează pe telefon și pleacă singură când ai semnal.',
        )}
      </FontScaleText>
    </View>
  );
}

/**
 * One `form.note` holds both the ordinary note and the reason for a correction, so switching modes
 * changes the wording around the text but not the text. When the reason is judged too short, an
 * untouched or blank field shows the rule as a quiet hint, and it turns into an error once
 * something is typed. Spaces alone count as blank, because the value is trimmed first.
 */
function NoteField({ screen: { form, change }, assessment }: EntryCardProps) {
  const { copy } = useMobileCopy();
  const { isCorrection, note } = form;
  return (
    <View style={fieldLayout.group}>
      <TextField
        multiline
        accessibilityLabel={copy(isCorrection ? 'De ce corectezi?' : 'Nota')}
        label={copy(isCorrection ? 'De ce corectezi?' : 'Notă (dacă e nevoie)')}
        maxLength={500}
        onChangeText={(text) => change({ note: text })}
        placeholder={copy(isCorrection ? 'de exemplu: am măsurat din nou axa B' : 'de exemplu: axa B, etajul 2')}
        value={note}
      />
      {assessment.isReasonTooShort && (
        <FontScaleText style={note.trim() ? materialSheetStyles.error : type.small}>
          {copy(REASON_TOO_SHORT)}
        </FontScaleText>
      )}
    </View>
  );
}
