import { useEffect, useState } from 'react';
import { View } from 'react-native';
import { Button } from '@/components/Button';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import {
  endVisitOfEndedSession,
  findVisitOfEndedSession,
  type VisitOfEndedSession as Visit,
} from '@/services/timeTracking/visitOfEndedSession';
import { phoneTime } from '@/utils/time';
import { formatWorkerTime } from '@/utils/workerDate';
import { confirmCheckOut, tellFailure } from '../pontaj/state/alerts';

/** Whoever has to sign in again may be on his way home: his hours must not run on until then. */
export function VisitOfEndedSession() {
  const { copy } = useMobileCopy();
  const [visit, setVisit] = useState<Visit | null>(null);
  const [isEnding, setEnding] = useState(false);
  const [endedAt, setEndedAt] = useState<number | null>(null);
  useEffect(() => {
    findVisitOfEndedSession().then(setVisit, () => undefined);
  }, []);
  if (!visit) return null;

  const end = async () => {
    setEnding(true);
    try {
      if (!(await confirmCheckOut())) return;
      const pressedAt = phoneTime.now();
      await endVisitOfEndedSession(visit);
      setEndedAt(pressedAt);
    } catch {
      tellFailure('Eroare', 'Nu s-a putut înregistra ieșirea');
    } finally {
      setEnding(false);
    }
  };

  const site = visit.projectName;
  if (endedAt !== null) {
    return (
      <View accessibilityLiveRegion="polite" style={layout.card}>
        <FontScaleText style={type.body}>
          {copy(
            'Ai plecat de la {{site}} la {{time}}. Ora e salvată pe telefon și ajunge la birou după ce te autentifici.',
            {
              site,
              time: formatWorkerTime(endedAt),
            },
          )}
        </FontScaleText>
      </View>
    );
  }
  return (
    <View style={[layout.card, { gap: 12 }]} testID="visit-of-ended-session">
      <FontScaleText style={type.strong}>
        {copy('Ești încă pontat la {{site}}, din {{time}}.', { site, time: formatWorkerTime(visit.checkInTime) })}
      </FontScaleText>
      <Button isDisabled={isEnding} label={copy('Am terminat')} onPress={end} testID="ended-session-check-out-btn" />
    </View>
  );
}
