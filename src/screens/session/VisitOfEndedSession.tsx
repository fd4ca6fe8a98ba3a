/*
 * Shows whoever has no running session the visit that is still open, a button to end it, and a
 * note when attendance is still unsent. The hook reads on mounting, at each change of the minute
 * clock and when the application becomes active; the component reads once more after each attempt
 * to end. A recorded departure is kept in ended, and its message then takes the place of the card.
 */
import { useCallback, useEffect, useState } from 'react';
import { View } from 'react-native';
import { appState } from '#platform/appState';
import { Button } from '@/components/Button';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMinuteClock } from '@/hooks/hours/useMinuteClock';
import { useMobileCopy } from '@/i18n';
import { sessionsMatch } from '@/services/sessionAuthority/sessionAuthorityResolver/sessions';
import {
  endVisitOfEndedSession,
  findVisitOfEndedSession,
  type VisitOfEndedSession as Visit,
} from '@/services/timeTracking/visitOfEndedSession';
import { readWaitingAttendance } from '@/services/workerSession/waitingAttendance';
import { readWorkerOfEndedSession } from '@/store/authStore';
import { formatWorkerTime } from '@/utils/workerDate';
import { confirmCheckOut, tellFailure } from '../pontaj/state/alerts';

/** The core may not answer at once, and may end the visit itself. */
function useVisitOfEndedSession(hasToUpdate: boolean) {
  const [visit, setVisit] = useState<Visit | null>(null);
  const [isUnsent, setUnsent] = useState(false);
  const read = useCallback(async () => {
    const found = await findVisitOfEndedSession(hasToUpdate);
    // The one that was pressed for keeps its operation.
    setVisit((held) => (sessionsMatch(held, found) ? held : found));
    // Read after the visit has been set, so a failure here still leaves the visit on the screen.
    // Without a worker nothing counts as unsent.
    const worker = await readWorkerOfEndedSession();
    setUnsent(worker !== null && (await readWaitingAttendance(worker)).isUnsent === true);
  }, [hasToUpdate]);
  const now = useMinuteClock();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a core that did not answer is asked again
  useEffect(() => {
    // A failed read leaves what was last shown, and the next minute tries again.
    read().catch(() => undefined);
  }, [read, now]);
  useEffect(() => appState.subscribe((state) => state === 'active' && void read().catch(() => undefined)), [read]);
  return { visit, isUnsent, read };
}

/** Whoever has signed out, or has to sign in again or to update, may be on his way home: his hours must not run on until then. */
export function VisitOfEndedSession({ hasToUpdate = false }: { hasToUpdate?: boolean }) {
  const { copy } = useMobileCopy();
  const { visit, isUnsent, read } = useVisitOfEndedSession(hasToUpdate);
  const [isEnding, setEnding] = useState(false);
  const [ended, setEnded] = useState<{ site: string; at: number } | null>(null);

  // Takes the visit that was pressed, so a read that finishes while the question is open cannot
  // change which one is ended.
  const end = async (pressed: Visit) => {
    setEnding(true);
    try {
      // The finally block runs after this return too, so whoever says no gets the button back.
      if (!(await confirmCheckOut())) return;
      const at = await endVisitOfEndedSession(pressed);
      // Without a time there is no departure to tell of, and the read below decides whether the
      // visit still stands.
      if (at !== null) setEnded({ site: pressed.projectName, at });
    } catch {
      tellFailure('Eroare', 'Nu s-a putut înregistra ieșirea');
    } finally {
      // Awaited before the button is enabled, so a visit that is over has left the card before it
      // could be pressed again. The catch of its own makes sure that setEnding(false) is reached
      // even when this read fails.
      await read().catch(() => undefined);
      setEnding(false);
    }
  };

  // Comes before the other cases, and ended is not cleared again, so later reads cannot replace
  // the message while the card is mounted.
  if (ended) {
    return (
      <View accessibilityLiveRegion="polite" style={layout.card}>
        <FontScaleText style={type.body}>
          {copy(
            hasToUpdate
              ? 'Ai plecat de la {{site}} la {{time}}. Ora e salvată pe telefon și ajunge la firmă după ce actualizezi aplicația.'
              : 'Ai plecat de la {{site}} la {{time}}. Ora e salvată pe telefon și ajunge la firmă după ce intri în cont.',
            { site: ended.site, time: formatWorkerTime(ended.at) },
          )}
        </FontScaleText>
      </View>
    );
  }
  if (!visit && !isUnsent) return null;
  return (
    <View style={[layout.card, { gap: 12 }]} testID="visit-of-ended-session">
      {visit && (
        <>
          <FontScaleText style={type.strong}>
            {copy('Ești încă pontat la {{site}}, din {{time}}.', {
              site: visit.projectName,
              time: formatWorkerTime(visit.checkInTime),
            })}
          </FontScaleText>
          <Button
            isDisabled={isEnding}
            label={copy('Am terminat')}
            onPress={() => end(visit)}
            testID="ended-session-check-out-btn"
          />
        </>
      )}
      {isUnsent && (
        <FontScaleText style={type.body}>
          {copy('O parte din pontaj nu a ajuns încă la firmă. Se trimite după ce intri în cont.')}
        </FontScaleText>
      )}
    </View>
  );
}
