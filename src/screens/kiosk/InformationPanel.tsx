/*
 * Shows two cards at the kiosk: who is present and since when, and what happened lately. Both
 * lists come ready from the kiosk's view, and an empty one is replaced by a sentence. A stored
 * time is first brought to the clock as it stands now, by the offset noted with it, and then
 * worded in relation to today.
 */
import { StyleSheet, View } from 'react-native';
import { Heading } from '@/components/Heading';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useRomaniaToday } from '@/hooks/useTicking';
import { useMobileCopy } from '@/i18n';
import { TONES } from '@/theme/ink';
import { asClockStandsNow } from '@/utils/time';
import { tellTime, timeInList } from './rules';
import { kioskStyles } from './styles';
import type { KioskView } from './useKiosk';

/**
 * Looked up by the action of an activity record while the list is drawn. An action without an
 * entry here would make that lookup throw, so a new kind of action needs its label and tone first.
 */
const ACTIONS = {
  check_in: { label: 'Check-in', tone: TONES.green },
  check_out: { label: 'Check-out', tone: TONES.blue },
  failed_auth: { label: 'Autentificare eșuată', tone: TONES.red },
};

/**
 * Handed to tellTime as a fixed pair: the first wording has room for a time alone, the second for
 * a day as well.
 */
const SINCE = ['de la {{time}}', 'din {{day}}, ora {{time}}'] as const;

/**
 * Sessions are keyed by worker alone, so a worker may stand among those present only once.
 * Activity repeats workers, hence its key of time, worker and action.
 */
export function InformationPanel({ sessions, activity }: Pick<KioskView, 'sessions' | 'activity'>) {
  const { copy } = useMobileCopy();
  const today = useRomaniaToday();
  return (
    <>
      <View style={[layout.card, kioskStyles.stack]}>
        <Heading text={copy('Prezenți la acest chioșc')} />
        {sessions.length === 0 && <CopyText style={type.muted}>Nimeni nu este pontat la acest chioșc</CopyText>}
        {sessions.map(({ workerId, workerName, checkInTime, clockOffsetMs }) => (
          <View key={workerId} style={[layout.row, styles.row]}>
            <FontScaleText style={[type.body, styles.name]}>{workerName}</FontScaleText>
            <FontScaleText style={type.small}>
              {tellTime(asClockStandsNow(checkInTime, clockOffsetMs), today, SINCE)}
            </FontScaleText>
          </View>
        ))}
        {/* Whoever counts heads in an evacuation must not stop at this list. */}
        <CopyText style={type.small}>Pe șantier pot fi și oameni pontați cu telefonul lor.</CopyText>
      </View>
      <View style={[layout.card, kioskStyles.stack]}>
        <Heading text={copy('Activitate recentă')} />
        {activity.length === 0 && <CopyText style={type.muted}>Nicio activitate</CopyText>}
        {activity.map(({ timestamp, clockOffsetMs, workerId, workerName, action }) => (
          <View key={`${timestamp}:${workerId}:${action}`} style={[layout.row, styles.row]}>
            <View style={[styles.dot, { backgroundColor: ACTIONS[action].tone.base }]} />
            <View style={styles.name}>
              <FontScaleText style={type.body}>{workerName}</FontScaleText>
              <CopyText style={type.small}>{ACTIONS[action].label}</CopyText>
            </View>
            <FontScaleText style={type.small}>
              {timeInList(asClockStandsNow(timestamp, clockOffsetMs), today)}
            </FontScaleText>
          </View>
        ))}
      </View>
    </>
  );
}

const styles = StyleSheet.create({
  /** Where large letters leave the name less, the time goes below. */
  row: { flexWrap: 'wrap', rowGap: 0 },
  name: { flexGrow: 1, flexShrink: 1, flexBasis: 120 },
  dot: { width: 10, height: 10, borderRadius: 5 },
});
