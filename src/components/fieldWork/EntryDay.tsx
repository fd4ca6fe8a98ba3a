import { useSiteNames } from '@/hooks/sites/useSiteNames';
import { onForeground, useRead } from '@/hooks/useRead';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { useOfficeToday } from '@/hooks/useTicking';
import { useMobileCopy } from '@/i18n';
import type { Meant } from '@/services/foundation/drafts/meant';
import { readShifts } from '@/services/hours/knownShifts';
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
  /** Of a report, which counts for a shift: that of an earlier one. Anything else has the calendar's date. */
  earlierDay?: string | null;
  onToday(): void;
}

/** The date of an entry that was begun on an earlier day. After midnight the day of his shift is still today. */
function useEarlierDate(meant: Meant | undefined): string | null {
  const { companyId, workerId } = useSessionOwner();
  const today = useOfficeToday();
  const date = meant ? toRomaniaDateKey(meant.at) : today;
  const key = date < today ? JSON.stringify([companyId, workerId, meant!.at, today]) : null;
  const { answer: shifts } = useRead(key, () => readShifts(meant!.at), { follow: onForeground });
  return shifts && !shifts.isPresent(meant!.at) ? date : null;
}

/** For which day and site a form counts that was begun on another one, or takes the place of a refused entry. */
export function EntryDay({ meant, site, onToday, ...ofReport }: EntryDayProps) {
  const { copy } = useMobileCopy();
  const nameOfSite = useSiteNames();
  const earlierSite = site && meant?.projectId !== site && meant?.projectId;
  const earlierDate = useEarlierDate(ofReport.earlierDay === undefined ? meant : undefined);
  const { earlierDay = earlierDate } = ofReport;
  if (!meant || !(earlierDay || meant.corrects || earlierSite)) return null;
  const day = formatRomaniaDay(earlierDay ?? toRomaniaDateKey(meant.at));
  const ofToday = earlierDay ? 'E de azi' : 'E de pe șantierul nou';
  return (
    <Banner
      icon="calendar-outline"
      text={copy(meant.corrects ? 'În locul celei refuzate, pentru {{day}}' : 'Pentru {{day}}', { day })}
    >
      {earlierSite && <FontScaleText style={type.strong}>{nameOfSite(earlierSite)}</FontScaleText>}
      <TextLink label={copy(meant.corrects ? 'E alta, de azi' : ofToday)} onPress={() => onToday()} />
    </Banner>
  );
}
