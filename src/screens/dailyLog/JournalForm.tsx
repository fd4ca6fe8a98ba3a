/*
 * Draws the sheet in which a worker writes a journal entry: site, weather, temperature, work done
 * and problems. It keeps no answers itself: what is typed goes to form.type, a weather chip to
 * form.choose and a site to form.chooseSite, and the new value comes back through the form prop.
 * The lock in that state switches off the fields and chips together. The screen's state is needed
 * for the network hint and for the words about a site that is gone.
 */
import { useState } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { Button } from '@/components/Button';
import { ConfirmDialog } from '@/components/ConfirmDialog';
import { MeantDay, useEarlierDay } from '@/components/fieldWork/EntryDay';
import { FieldLabel, fieldLayout } from '@/components/fieldWork/pieces';
import { Icon } from '@/components/Icon';
import { materialSheetStyles } from '@/components/materials/materialSheetStyles';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { TextField, type TextFieldProps } from '@/components/TextField';
import { TextLink } from '@/components/TextLink';
import { FontScaleText, useAndroidTextInputFontScale } from '@/components/text';
import { WorkerSheet } from '@/components/WorkerSheet';
import { useMobileCopy } from '@/i18n';
import { JOURNAL_LIMITS } from '@/services/fieldWork/workerDailyLogs/journalDraftService';
import { GN_ACCENTS, INK_SURFACES, TONES } from '@/theme/ink';
import { WEATHER, weatherChipsPerRow } from './journalRules';
import { draftHint, goneSiteHint } from './journalWords';
import { ProjectChips, rowsOf } from './ProjectChips';
import type { DailyLogState } from './useDailyLog';
import type { JournalFormState } from './useJournalForm';

/**
 * Keyed by form.error. Both links call the same form.retry, so the form's state decides what is
 * tried again.
 */
const RETRIES = { read: 'Reîncearcă citirea formularului', write: 'Reîncearcă salvarea ciornei' };

export function JournalForm({ form, screen }: { form: JournalFormState; screen: DailyLogState }) {
  const { copy } = useMobileCopy();
  // The value can be missing, as when no draft has been read yet, so each field falls back to an
  // empty string and stays a controlled input.
  const { value, error, isLocked } = form;
  // Null when the draft is meant for today. For an earlier day the placeholder of the work field
  // drops its "azi", since the text is then not about today.
  const earlierDay = useEarlierDay(form.meant);
  // Deleting the draft is offered beside a failed read, where there may be nothing legible to go
  // on with, but not beside a failed write, where the typed text is still in the form. The link
  // only asks: form.discard runs once the dialog is confirmed, and cancelling goes to
  // form.keepEditing. Each field hands over an object with its own key alone, so the form's state
  // has to merge it with the other answers. The temperature is passed on as typed text, because a
  // numeric keyboard does not keep other characters from being pasted.
  return (
    <WorkerSheet
      visible={form.isOpen}
      title={copy('Înregistrare nouă')}
      onClose={form.close}
      scrollable
      footer={
        <>
          {!screen.isOnline && (
            <FontScaleText style={type.small}>
              {copy('Fără net? Se salvează pe telefon și se trimite singur')}
            </FontScaleText>
          )}
          <Button
            accessibilityLabel={copy('Salvează în jurnal')}
            icon="checkmark"
            isBusy={form.isBusy}
            isDisabled={form.isSaveDisabled}
            label={copy(form.isBusy ? 'Se salvează…' : 'Salvează în jurnal')}
            onPress={form.save}
          />
        </>
      }
    >
      <View style={styles.form}>
        <View>
          <FontScaleText accessibilityLiveRegion="polite" style={error ? type.warning : type.small}>
            {copy(draftHint(form))}
          </FontScaleText>
          {error && <TextLink label={copy(RETRIES[error])} onPress={form.retry} />}
          {error === 'read' && <TextLink tone="red" label={copy('Șterge ciorna')} onPress={form.ask} />}
        </View>
        <MeantDay earlierDay={earlierDay} meant={form.meant} text="Ciornă pentru {{day}}" onToday={form.makeTodays} />

        <View style={fieldLayout.group}>
          <FieldLabel text={copy('Locul de muncă')} />
          {form.isSiteGone && (
            <FontScaleText accessibilityLiveRegion="polite" style={type.small}>
              {copy(goneSiteHint(form, screen))}
            </FontScaleText>
          )}
          <ProjectChips
            projects={rowsOf(form.locations)}
            selectedId={form.siteId}
            onSelect={form.chooseSite}
            disabled={isLocked}
          />
        </View>

        <WeatherChoice form={form} />

        <View style={fieldLayout.group}>
          <FieldLabel text={copy('Temperatura')} />
          <View style={layout.row}>
            <Icon name="thermometer-outline" size={22} color={INK_SURFACES.textMuted} />
            <View style={styles.temperature}>
              <JournalField
                accessibilityLabel={copy('Temperatura')}
                isDisabled={isLocked}
                keyboardType="numeric"
                maxLength={8}
                onChangeText={(temperature) => form.type({ temperature })}
                placeholder={copy('ex: 22')}
                value={value?.temperature ?? ''}
              />
            </View>
            <FontScaleText style={type.body}>°C</FontScaleText>
          </View>
        </View>

        <View style={fieldLayout.group}>
          <View style={styles.label}>
            <FieldLabel text={copy('Ce ai lucrat')} />
            <FontScaleText style={styles.required}>*</FontScaleText>
          </View>
          <JournalField
            multiline
            accessibilityLabel={copy('Ce ai lucrat')}
            isDisabled={isLocked}
            maxLength={JOURNAL_LIMITS.workDescription}
            onChangeText={(workDescription) => form.type({ workDescription })}
            placeholder={copy(earlierDay === null ? 'Scrie pe scurt ce ai făcut azi…' : 'Scrie pe scurt ce ai făcut…')}
            value={value?.workDescription ?? ''}
          />
        </View>

        <View style={fieldLayout.group}>
          <View style={styles.label}>
            <FieldLabel text={copy('Probleme')} />
            <FontScaleText style={type.small}>{copy('(dacă au fost)')}</FontScaleText>
          </View>
          <JournalField
            multiline
            accessibilityLabel={copy('Probleme')}
            isDisabled={isLocked}
            maxLength={JOURNAL_LIMITS.issues}
            onChangeText={(issues) => form.type({ issues })}
            placeholder={copy('Ceva nu a mers? Notează aici.')}
            style={styles.issues}
            value={value?.issues ?? ''}
          />
        </View>
      </View>
      <ConfirmDialog
        visible={form.isAsking}
        destructive
        title={copy('Închizi fără să salvezi?')}
        message={copy(
          'Se șterge doar formularul de pe acest telefon. Înregistrările deja salvate în jurnal rămân păstrate.',
        )}
        cancelLabel={copy('Continuă editarea')}
        confirmLabel={copy('Șterge ciorna')}
        onClose={form.keepEditing}
        onConfirm={form.discard}
      />
    </WorkerSheet>
  );
}

/**
 * Kept outside the component so that the hook gets the same object on each render.
 */
const LETTERS = { fontSize: 16 };

function JournalField(props: TextFieldProps) {
  // The hook stands inside the JSX but runs unconditionally on each render, as React's rules ask.
  // Each field is a component of its own, so each gets its own ref.
  return <TextField ref={useAndroidTextInputFontScale(LETTERS)} {...props} />;
}

/**
 * Lays the weather chips out in equal columns, whose number follows from the measured width and
 * the size of the letters.
 */
function WeatherChoice({ form }: { form: JournalFormState }) {
  const { copy } = useMobileCopy();
  const { width: windowWidth, fontScale } = useWindowDimensions();
  // A first guess, used until onLayout reports the real width. A window of 360 starts at 328.
  const [width, setWidth] = useState(windowWidth - 32);
  const perRow = weatherChipsPerRow(width, fontScale);
  // Sunny is shown as chosen while the form has no weather. This only marks the chip; nothing is
  // written to the form until one is pressed.
  const chosen = form.value?.weather ?? 'sunny';
  // A chip's width is what remains after 8 points for each gap, shared out and rounded down. At a
  // width of 328 with four in a row that is (328 - 24) / 4 = 76; with two it is (328 - 8) / 2 =
  // 160. Rounding up could make the row wider than its box and push the last chip onto the next
  // line. The 8 has to agree with the gap of the shared chips style.
  return (
    <View style={fieldLayout.group}>
      <FieldLabel text={copy('Vremea')} />
      <View onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)} style={materialSheetStyles.chips}>
        {WEATHER.map(({ value, label, icon }) => (
          <Pressable
            key={value}
            accessibilityRole="button"
            accessibilityLabel={copy(label)}
            aria-selected={value === chosen}
            disabled={form.isLocked}
            onPress={() => form.choose({ weather: value })}
            style={({ pressed }) => [
              materialSheetStyles.chip,
              styles.sky,
              { width: Math.floor((width - 8 * (perRow - 1)) / perRow) },
              value === chosen && materialSheetStyles.selectedChip,
              pressed && layout.pressed,
            ]}
          >
            <Icon name={icon} size={24} color={value === chosen ? GN_ACCENTS.steel : INK_SURFACES.textMuted} />
            <FontScaleText style={[type.small, type.centred]}>{copy(label)}</FontScaleText>
          </Pressable>
        ))}
      </View>
    </View>
  );
}

/**
 * The sky style follows the shared chip style in the array, so its side padding wins and leaves
 * narrow chips more room for their label.
 */
const styles = StyleSheet.create({
  form: { gap: 22 },
  label: { flexDirection: 'row', alignItems: 'center', gap: 6 },
  required: { ...type.strong, color: TONES.amber.base },
  temperature: { width: 110 },
  issues: { minHeight: 76 },
  sky: { alignItems: 'center', paddingHorizontal: 4 },
});
