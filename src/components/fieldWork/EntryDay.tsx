import { useSiteNames } from '@/hooks/sites/useSiteNames';
import { useRead } from '@/hooks/useRead';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { useOfficeToday } from '@/hooks/useTicking';
import { useMobileCopy } from '@/i18n';
import type { Meant } from '@/services/foundation/drafts/meant';
import { readShifts } from '@/services/hours/knownShifts';
import { watchLedger } from '@/services/hours/localAttendanceHistory';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { formatRomaniaDay } from '@/utils/workerDate';
import { type } from '../pageStyles';
import { TextLink } from '../TextLink';
import { FontScaleText } from '../text';
import { Banner } from './pieces';

interface EntryDayProps {
  meant: Meant | undefined;
  /** Where the machine of the form is now. Other forms show their site by themselves. */
  site?: string | null;
  /** How the form calls an entry of another day. */
  text?: string;
  onToday(): void;
}

/**
 * Null for an entry of today, undefined while nobody knows it. An entry has the calendar's date: after midnight the day of his
 * shift is still today.
 */
export function useEarlierDay(meant: Meant | undefined): string | null | undefined {
  const { companyId, workerId } = useSessionOwner();
  const today = useOfficeToday();
  const date = toRomaniaDateKey(meant?.at);
  const key = meant && date < today ? JSON.stringify([companyId, workerId, today]) : null;
  const { answer: shifts } = useRead(key, readShifts, { follow: watchLedger });
  if (!key) return null;
  return shifts && (shifts.isPresent(meant!.at) ? null : date);
}

export function EntryDay({ meant, ...form }: EntryDayProps) {
  return <MeantDay {...form} earlierDay={useEarlierDay(meant)} meant={meant} />;
}

/** For which day and site a form counts that was begun on another one, or takes the place of a refused entry. */
export function MeantDay({
  meant,
  site,
  earlierDay,
  text = 'Pentru {{day}}',
  onToday,
}: EntryDayProps & { earlierDay: string | null | undefined }) {
  const { copy } = useMobileCopy();
  const nameOfSite = useSiteNames();
  const earlierSite = site && meant?.projectId !== site && meant?.projectId;
  if (!meant || !(earlierDay || meant.corrects || earlierSite)) return null;
  const day = formatRomaniaDay(earlierDay ?? toRomaniaDateKey(meant.at));
  const ofToday = earlierDay ? 'Schimbă la azi' : 'Schimbă la șantierul nou';
  return (
    <Banner
      icon="calendar-outline"
      text={copy(meant.corrects ? 'În locul celei refuzate, pentru {{day}}' : text, { day })}
    >
      {earlierSite && <FontScaleText style={type.strong}>{nameOfSite(earlierSite)}</FontScaleText>}
      <TextLink label={copy(meant.corrects ? 'E o înregistrare nouă, de azi' : ofToday)} onPress={() => onToday()} />
    </Banner>
  );
}
