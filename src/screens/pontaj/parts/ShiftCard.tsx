/*
 * Shows the running shift: title and site, the time worked, and a button that must be held to
 * check out. `useTicking` supplies the seconds, from which both the visible clock and the spoken
 * texts are made. The card never ends the shift itself; it calls `handleCheckOut` and follows
 * `isStopReady` and `isCheckingOut` from `screen`.
 */
import { StyleSheet, View } from 'react-native';
import { HoldButton } from '@/components/HoldButton';
import { InkGlow } from '@/components/InkGlow';
import { layout, type } from '@/components/pageStyles';
import { PulsingDot } from '@/components/pontaj/PulsingDot';
import { CopyText, FontScaleText } from '@/components/text';
import { useTicking } from '@/hooks/useTicking';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS } from '@/theme/ink';
import { formatSeconds, secondsSince } from '@/utils/elapsedTime';
import { formatHoursMinutesSeconds } from '@/utils/gamificationUtils';
import { phoneTime } from '@/utils/time';
import { formatWorkerTime } from '@/utils/workerDate';
import type { PontajScreenState } from '../state/usePontajScreen';
import { ModeChip } from './ModeChip';

export function ShiftCard({ screen }: { screen: PontajScreenState }) {
  const { copy } = useMobileCopy();
  const { session, runningSince, isForgotten, isFocused, isMoving, isStopReady, isCheckingOut } = screen;
  // The clock ticks only on a focused screen with a known start. Each reading is computed anew
  // from `runningSince`, not added up, so time spent out of focus isn't lost. The callback tests
  // for null itself and then gives 0.
  const seconds = useTicking(isFocused && runningSince !== null, () =>
    runningSince === null ? 0 : secondsSince(runningSince, phoneTime.now()),
  );
  // The formatter takes hours, hence the division: 5400 seconds become 1.5.
  const time = formatHoursMinutesSeconds(seconds / 3600);
  // `||` and not `??`, so that an empty project name also falls back to the available project.
  const site = session?.projectName || screen.availableProject?.name;
  const title = copy(isForgotten ? 'PLECARE NECLARIFICATĂ' : 'ÎN TURĂ');
  // For a forgotten check-out the summary speaks the title alone, without a time worked. A missing
  // site leaves an empty entry, which is filtered out before joining.
  const summary = [
    isForgotten ? title : copy('La lucru. Timp lucrat: {{time}}.', { time }),
    site && copy('Proiect: {{site}}', { site }),
  ];
  // One element serves twice: inside the mode chip, and in its place when the mode has no badge.
  // The pulse is therefore there in either case.
  const dot = <PulsingDot active={isFocused} reducedMotion={!isMoving} />;
  // While the phone waits for the copy from the old one, a warning replaces the stop button
  // altogether. Otherwise the button stays disabled until `isStopReady`, and again while a
  // check-out runs, so a second hold can't send another one.
  return (
    <View
      accessibilityLabel={summary.filter(Boolean).join(' ')}
      style={[layout.card, styles.card]}
      testID="checked-in-status"
    >
      <InkGlow color={GN_ACCENTS.lime} cx={0.1} intensity={0.1} />
      <View style={layout.row}>
        {/* Over the map stands the whole name. More lines of it would push the button off the screen. */}
        <FontScaleText ellipsizeMode="tail" numberOfLines={2} style={[type.kicker, styles.heading, layout.grow]}>
          {[title, site?.toUpperCase()].filter(Boolean).join(' · ')}
        </FontScaleText>
        <ModeChip dot={dot} mode={screen.mode} standIn={dot} />
      </View>
      <View style={styles.clock}>
        {runningSince !== null && (
          <>
            <FontScaleText
              accessibilityLabel={copy('Timp lucrat: {{time}}', { time: formatSeconds(seconds) })}
              adjustsFontSizeToFit
              maxFontSizeMultiplier={1}
              numberOfLines={1}
              style={[type.title, styles.time]}
              testID="shift-timer"
            >
              {time}
            </FontScaleText>
            <FontScaleText style={type.small}>
              {copy('din {{time}}', { time: formatWorkerTime(runningSince) })}
            </FontScaleText>
          </>
        )}
      </View>
      {screen.isWaitingForCopy ? (
        <CopyText style={type.warning}>
          Acest telefon așteaptă copia de pe telefonul vechi și nu îți poate încheia tura până atunci. Spune-i
          responsabilului la ce oră pleci.
        </CopyText>
      ) : (
        <HoldButton
          disabled={!isStopReady || isCheckingOut}
          isLoading={isCheckingOut}
          label={copy(isStopReady ? 'ȚINE APĂSAT PENTRU STOP' : 'O CLIPĂ…')}
          motionEnabled={isMoving}
          onComplete={() => void screen.actions.handleCheckOut()}
          testID="check-out-hold-btn"
          variant="danger"
        />
      )}
    </View>
  );
}

/**
 * `tabular-nums` gives all digits the same width, so the clock doesn't shift sideways as the
 * seconds change.
 */
const styles = StyleSheet.create({
  card: { overflow: 'hidden' },
  heading: { color: GN_ACCENTS.lime, fontSize: 12, letterSpacing: 0.6 },
  clock: { marginTop: 4, marginBottom: 14 },
  time: { fontSize: 44, lineHeight: 54, letterSpacing: -1.2, fontVariant: ['tabular-nums'] },
});
