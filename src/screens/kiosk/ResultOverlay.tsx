import { ScrollView, StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { FirstMoment } from '@/components/DialogFrame';
import { Icon } from '@/components/Icon';
import { layout, TITLE_SCALE, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { KioskAuthResult } from '@/services/kiosk/types';
import { GN_ACCENTS, TONES } from '@/theme/ink';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';
import { formatWorkerTime } from '@/utils/workerDate';
import { kioskErrorText, tellTime } from './rules';
import { IS_WIDE, kioskStyles } from './styles';
import type { ChosenWorker } from './useTerminal';

interface ResultOverlayProps {
  result: KioskAuthResult;
  passedAt: number | undefined;
  site: string | undefined;
  /** He leaves, or is back. */
  onConfirm(worker: ChosenWorker): void;
  /** He stays at work, or away from it. */
  onDeny(): void;
}

/** Coming, leaving and failing are told apart from where the next worker waits, by colour and sign. */
const LOOKS = {
  arrival: { tone: TONES.green, icon: 'enter-outline', title: 'Check-in reușit!' },
  departure: { tone: TONES.amber, icon: 'exit-outline', title: 'Check-out reușit!' },
  doubt: { tone: TONES.neutral, icon: 'help-circle-outline', title: 'Vii sau pleci?' },
  isLeaving: { tone: TONES.neutral, icon: 'help-circle-outline', title: 'Pleci deja?' },
  isBack: { tone: TONES.neutral, icon: 'help-circle-outline', title: 'Te-ai întors la lucru?' },
  isNextDay: { tone: TONES.neutral, icon: 'help-circle-outline', title: 'Te-ai întors la lucru?' },
  failure: { tone: TONES.red, icon: 'close-circle', title: 'Eroare' },
} as const;

const HOUR_MS = 3_600_000;

const CAME = ['Te-ai pontat la {{time}}.', 'Te-ai pontat pe {{day}}, la {{time}}.'] as const;
const LEFT = ['Ai plecat la {{time}}.', 'Ai plecat pe {{day}}, la {{time}}.'] as const;

const QUESTIONS = {
  isLeaving: { since: CAME, no: 'Rămân la lucru', yes: 'Plec acum' },
  isBack: { since: LEFT, no: 'Nu, am plecat', yes: 'Da, lucrez din nou' },
  isNextDay: { since: CAME, no: 'Nu, plec acum', yes: 'Da, lucrez din nou' },
} as const;

/** What his last visit lacks. */
const NOTES: Partial<Record<keyof typeof LOOKS, string>> = {
  doubt:
    'La ultima plecare nu te-ai pontat la acest chioșc. Ora plecării o știe telefonul tău sau o completează firma.',
  isNextDay: 'Dacă da, orele de data trecută le știe telefonul tău sau le completează firma.',
};

export function ResultOverlay({ result, passedAt, site, onConfirm, onDeny }: ResultOverlayProps) {
  const { copy } = useMobileCopy();
  const { worker, error, question } = result;
  const kind = kindOf(result);
  const { tone, icon, title } = LOOKS[kind];
  const note = NOTES[kind];
  const asked = question && QUESTIONS[question.asks];
  const line = [type.heading, type.centred, kioskStyles.large, styles.ink];
  return (
    <View
      testID="kiosk-result"
      accessibilityRole="alert"
      accessibilityLiveRegion="assertive"
      style={[StyleSheet.absoluteFill, { backgroundColor: tone.base }]}
    >
      {/* A long name in large letters must not push the answers off a small screen. */}
      <ScrollView contentContainerStyle={[layout.centre, styles.content]}>
        <Icon name={icon} size={(IS_WIDE ? 180 : 128) / (question ? 2 : 1)} color={GN_ACCENTS.onLime} />
        <CopyText maxFontSizeMultiplier={TITLE_SCALE} style={[type.title, type.centred, styles.ink]}>
          {title}
        </CopyText>
        {worker && (
          <FontScaleText maxFontSizeMultiplier={TITLE_SCALE} style={[type.title, type.centred, styles.ink]}>
            {worker.name}
          </FontScaleText>
        )}
        {(kind === 'arrival' || kind === 'departure') && passedAt !== undefined && (
          <FontScaleText style={line}>
            {copy('La chioșc: {{time}}', { time: timesAtKiosk(result, passedAt) })}
          </FontScaleText>
        )}
        {/* Below the time: a long name pushes nothing off a small screen. */}
        {kind === 'arrival' && <FontScaleText style={line}>{site}</FontScaleText>}
        {kind === 'failure' && <FontScaleText style={line}>{kioskErrorText(error)}</FontScaleText>}
        {note && <CopyText style={line}>{note}</CopyText>}
        {worker && asked && (
          <>
            {question.since !== undefined && (
              <FontScaleText style={line}>
                {tellTime(question.since, toRomaniaDateKey(phoneTime.now()), asked.since)}
              </FontScaleText>
            )}
            {/* As wide as the wider of them. */}
            <View style={styles.answers}>
              <Button label={copy(asked.no)} size="lg" onPress={onDeny} />
              <Button label={copy(asked.yes)} size="lg" variant="secondary" onPress={() => onConfirm(worker)} />
            </View>
          </>
        )}
      </ScrollView>
      {question && <FirstMoment />}
    </View>
  );
}

/** Not how long he has worked: his own phone may have seen him come earlier, and go home for lunch. */
function timesAtKiosk({ hoursWorked = 0 }: KioskAuthResult, passedAt: number): string {
  // Asked whether he leaves, he had been taken for come: "08:02–08:02" would say that his hour before is gone.
  const arrivals = hoursWorked < 1 / 60 ? [] : [passedAt - hoursWorked * HOUR_MS];
  return [...arrivals, passedAt].map((time) => formatWorkerTime(time)).join('–');
}

function kindOf({ success, isCheckOut, question, isLastLeftToOffice }: KioskAuthResult): keyof typeof LOOKS {
  if (question) return isLastLeftToOffice ? 'doubt' : question.asks;
  if (!success) return 'failure';
  return isCheckOut ? 'departure' : 'arrival';
}

const styles = StyleSheet.create({
  content: { gap: 12, padding: 32 },
  answers: { gap: 12 },
  ink: { color: GN_ACCENTS.onLime },
});
