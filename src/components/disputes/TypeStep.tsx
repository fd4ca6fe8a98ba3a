/*
 * Asks which day is disputed and what is wrong with it. The day can come from a chip or from typed
 * text, and both go to the shared form, whose fields then drive the selected chip, the warning and
 * the written-out day. Site and recorded hours appear as context when the form has them. Pressing
 * a kind of problem calls form.chooseType, and this step keeps no state of its own.
 */
import { StyleSheet, View } from 'react-native';
import type { DisputeFormState } from '@/hooks/disputes/useDisputeForm';
import { useMobileCopy } from '@/i18n';
import type { DisputeType } from '@/services/submissions';
import { isSameDay } from '@/services/submissions/disputeForm';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { disputeTypeLabel } from '@/utils/disputeTypeLabel';
import { formatTenths } from '@/utils/formatters';
import { formatWorkerDate } from '@/utils/workerDate';
import { AuroraRule } from '../Aurora';
import { Heading } from '../Heading';
import { Icon, type IconName } from '../Icon';
import { ListRow, WorkerListFilters } from '../list';
import { layout, type } from '../pageStyles';
import { TextField } from '../TextField';
import { CopyText, FontScaleText } from '../text';
import { fullDayText } from './dayText';
import { DayWarning } from './fields';

/**
 * The order here is the order on screen. Labels come from disputeTypeLabel, which the success step
 * uses too, so only the explanation and the icon are kept in this table.
 */
const DISPUTE_TYPES: readonly { type: DisputeType; description: string; icon: IconName }[] = [
  { type: 'missing_hours', description: 'Am lucrat mai mult decât arată sistemul', icon: 'time-outline' },
  { type: 'wrong_hours', description: 'Orele înregistrate sunt incorecte', icon: 'create-outline' },
  { type: 'missing_entry', description: 'Am lucrat dar nu apare nimic', icon: 'calendar-outline' },
  { type: 'wrong_project', description: 'Am lucrat în altă parte', icon: 'location-outline' },
  { type: 'overtime_dispute', description: 'Ore extra neînregistrate', icon: 'hourglass-outline' },
];

/**
 * Chip keys are strings, so a day is turned into text for WorkerListFilters and back into a number
 * before chooseDay gets it. When the chosen day matches no chip, find gives undefined and the
 * selected key becomes the text 'undefined', which no numeric day has, so no chip is marked.
 */
export function TypeStep({ form }: { form: DisputeFormState }) {
  const { copy } = useMobileCopy();
  // An undefined recordedHours hides its line, while 0 still shows it, because the check is
  // against undefined and not for truthiness. An empty siteName hides the site.
  const { fields, days, recordedHours, siteName } = form;
  // Relies on days starting with today and then yesterday, since the label goes by position and
  // not by date. Place 0 gives 'Azi' and place 1 'Ieri'; place 2 reads past the pair, gets
  // undefined and falls through to the short weekday and day number.
  const chipLabel = (day: number, place: number) =>
    [copy('Azi'), copy('Ieri')][place] ??
    `${formatWorkerDate(day, { weekday: 'short' })} ${formatWorkerDate(day, { day: 'numeric' })}`;
  return (
    <>
      <CopyText style={type.muted}>Alege ziua și spune-ne ce trebuie verificat.</CopyText>
      <Heading text={copy('Pentru ce zi?')} />
      <WorkerListFilters
        items={days.map((day, place) => ({ key: String(day), label: chipLabel(day, place) }))}
        selected={String(days.find((day) => isSameDay(day, fields.day)))}
        onSelect={(day) => form.chooseDay(Number(day))}
      />
      <TextField
        accessibilityLabel={copy('Altă zi de contestat')}
        placeholder={copy('Altă zi (AAAA-LL-ZZ)')}
        autoCorrect={false}
        value={fields.typedDay}
        onChangeText={form.typeDay}
      />
      {form.hasDayError && <DayWarning />}
      <View style={styles.chosen}>
        <Icon name="calendar-outline" size={18} color={GN_ACCENTS.steel} />
        <FontScaleText style={type.strong}>{fullDayText(fields.day)}</FontScaleText>
        {!!siteName && (
          <View style={styles.site}>
            <Icon name="location-outline" size={16} color={INK_SURFACES.textMuted} />
            <FontScaleText style={[type.small, styles.shrinks]}>{siteName}</FontScaleText>
          </View>
        )}
      </View>
      {recordedHours !== undefined && (
        <FontScaleText style={type.muted}>
          {`${copy('Ore înregistrate:')} ${formatTenths(recordedHours)}h`}
        </FontScaleText>
      )}
      <AuroraRule />
      <Heading text={copy('Ce nu e corect?')} />
      <View>
        {DISPUTE_TYPES.map((choice, place) => {
          // Both texts are translated first because they are used twice: as visible title and
          // detail, and joined into one sentence for a screen reader.
          const [label, description] = [copy(disputeTypeLabel(choice.type)), copy(choice.description)];
          return (
            <ListRow
              key={choice.type}
              dark
              ion={choice.icon}
              title={label}
              detail={description}
              detailPlacement="below"
              accessibilityLabel={`${label}. ${description}`}
              isLast={place === DISPUTE_TYPES.length - 1}
              onPress={() => form.chooseType(choice.type)}
            />
          );
        })}
      </View>
      <View style={layout.row}>
        <Icon name="information-circle-outline" size={20} color={INK_SURFACES.textMuted} />
        <CopyText style={[type.small, layout.grow]}>
          Cei care îți aprobă pontajul primesc cererea și îți răspund aici, la Contestații.
        </CopyText>
      </View>
    </>
  );
}

/**
 * The row wraps on narrow screens or with large fonts, and a long site name may shrink within it
 * instead of pushing past the edge.
 */
const styles = StyleSheet.create({
  chosen: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: 8 },
  site: { flexDirection: 'row', alignItems: 'center', gap: 6, flexShrink: 1 },
  shrinks: { flexShrink: 1 },
});
