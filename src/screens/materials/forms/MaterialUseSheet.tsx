/*
 * Lets a worker record material used on a site. The usage form hook owns the draft and its
 * changes; the shared sheet loads, sends and reports around it. What stands inside depends on the
 * draft: editable fields until a submission exists, then a fixed summary of what will be sent
 * again. The quantity stays as typed text in the draft and is parsed here only to show the worker
 * how it was understood.
 */
import { View } from 'react-native';
import { MeantDay, useEarlierDay } from '@/components/fieldWork/EntryDay';
import { FieldLabel } from '@/components/fieldWork/pieces';
import { MaterialCatalogPicker } from '@/components/materials/MaterialCatalogPicker';
import { materialSheetStyles as styles } from '@/components/materials/materialSheetStyles';
import { layout, type } from '@/components/pageStyles';
import { TextField } from '@/components/TextField';
import { CopyText, FontScaleText } from '@/components/text';
import { useIsNarrow } from '@/hooks/useIsNarrow';
import { useMobileCopy } from '@/i18n';
import { amountWords } from '@/services/materials/amountWords';
import type { MaterialDraft } from '@/services/materials/drafts/draftService';
import { formatQuantityMilli, parseQuantityMilli } from '@/utils/quantity';
import { FormSheet, type MaterialSheetProps, SiteChips, TaskChips } from './FormParts';
import { type UsageForm, useUsageForm } from './useUsageForm';

export function MaterialUseSheet({ visible, onClose, ...props }: MaterialSheetProps) {
  const form = useUsageForm(props);
  // Missing until the draft has loaded. Both children below test it themselves, because they are
  // built even when the sheet does not show them.
  const { value } = form.draft;
  return (
    <FormSheet
      {...{ form, visible, onClose }}
      title="Am folosit material"
      savedTitle="Am notat"
      savedText="E salvat pe telefon și se trimite singur când ai net. Dacă registrul arată mai puțin, gestionarul vede declarația și o înregistrează."
      failure="Nu s-a putut salva pe telefon. Încearcă din nou."
      label="Salvează ce am folosit"
      labelAgain="Reia aceeași înregistrare"
    >
      {value?.submission && <Prepared value={value} form={form} />}
      {value && !value.submission && <UseFields value={value} form={form} onLeave={onClose} />}
    </FormSheet>
  );
}

interface FieldsProps {
  value: MaterialDraft;
  form: UsageForm;
  onLeave(): void;
}

/**
 * Offers nothing to edit: a repeated send has to carry the same values as the first, so changing
 * one here would contradict what was prepared.
 */
function Prepared({ value, form }: Omit<FieldsProps, 'onLeave'>) {
  const { copy } = useMobileCopy();
  const { materialName, quantity, unit, submission } = value;
  // The site may not be among the listed projects, for example before they have loaded; its line
  // is then left out and the rest still stands.
  const site = form.sites.projects.find(({ id }) => id === form.siteId);
  // Rendered only with a submission, which must carry its day key, as both are asserted here. The
  // parts are turned round, so year-month-day is shown as day.month.year.
  const date = submission!.occurredOnDayKey!.split('-').reverse().join('.');
  return (
    <View style={styles.group}>
      <CopyText style={type.warning}>Înregistrarea pregătită se reîncearcă folosind aceleași date.</CopyText>
      <FontScaleText style={type.strong}>{`${materialName} · ${quantity} ${unit}`}</FontScaleText>
      {site && <FontScaleText style={type.muted}>{site.name}</FontScaleText>}
      <FontScaleText style={type.body}>{copy('Ziua înregistrării: {{date}}', { date })}</FontScaleText>
    </View>
  );
}

function UseFields({ value, form, onLeave }: FieldsProps) {
  const { copy } = useMobileCopy();
  // Name, id and unit travel together through the picker. The unit is therefore only printed
  // beside the quantity and has no field of its own.
  const { materialName, materialId, unit } = value;
  const isNarrow = useIsNarrow(40);
  // Null stands for an entry about today, and only then does the opening sentence say so; for an
  // earlier day it leaves the day to the line below it.
  const earlierDay = useEarlierDay(form.meant);
  return (
    <>
      <CopyText style={type.muted}>
        {earlierDay === null
          ? 'Spune ce ai folosit azi, ca să iasă din stocul șantierului.'
          : 'Spune ce ai folosit, ca să iasă din stocul șantierului.'}
      </CopyText>
      <MeantDay earlierDay={earlierDay} meant={form.meant} onToday={form.makeTodays} />
      <SiteChips form={form} label={copy('Pe ce șantier?')} onLeave={onLeave} />
      <TaskChips form={form} />
      <MaterialCatalogPicker
        requireCatalog
        label={copy('Ce material?')}
        value={{ name: materialName, materialId, unit }}
        onChange={form.pick}
      />
      <View style={styles.group}>
        <FieldLabel text={copy('Cât?')} />
        <CopyText style={styles.hint}>Virgulă sau punct pentru zecimale, fără separatori de mii.</CopyText>
        <View style={isNarrow ? styles.group : layout.row}>
          <View style={isNarrow ? undefined : styles.quantity}>
            <TextField
              placeholder="0"
              accessibilityLabel={copy('Cantitatea folosită')}
              keyboardType="decimal-pad"
              returnKeyType="done"
              maxLength={16}
              value={value.quantity}
              onChangeText={form.typeQuantity}
            />
          </View>
          <FontScaleText style={type.strong}>{unit}</FontScaleText>
        </View>
        <QuantityLine value={value} />
      </View>
    </>
  );
}

/** The quantity as it was understood: a comma in the wrong place takes ten times as much out of the stock. */
function QuantityLine({ value: { quantity, unit } }: Pick<FieldsProps, 'value'>) {
  const { copy, locale } = useMobileCopy();
  // An untouched or blank field is no mistake yet, so it gets neither an echo nor an error.
  if (!quantity.trim()) return null;
  // Whole thousandths, which fits the three decimals that the error text allows. Null means that
  // the text could not be taken as a quantity.
  const milli = parseQuantityMilli(quantity);
  if (milli === null) {
    return (
      <CopyText accessibilityRole="alert" style={styles.error}>
        Scrie o cantitate pozitivă, cu cel mult 3 zecimale.
      </CopyText>
    );
  }
  // Typing 12,5 gives 12500 thousandths and is told as 12.5 units, whereas 125 gives 125000 and is
  // told as 125, so a lost comma shows at once. English takes the translated sentence with a
  // decimal point; any other locale gets the Romanian sentence, whose amount and unit are worded
  // together by amountWords.
  const text =
    locale === 'en-GB'
      ? copy('Cantitate: {{quantity}} {{unit}}.', { quantity: formatQuantityMilli(milli, '.'), unit })
      : `Cantitate: ${amountWords(milli / 1000, unit)}.`;
  return <FontScaleText style={styles.hint}>{text}</FontScaleText>;
}
