import { useEarlierShift } from '@/hooks/hours/useEarlierShift';
import { useSiteNames } from '@/hooks/sites/useSiteNames';
import { useMobileCopy } from '@/i18n';
import type { Meant } from '@/services/foundation/drafts/meant';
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
  onToday(): void;
}

/** For which day and site a form counts that was begun on another one, or takes the place of a refused entry. */
export function EntryDay({ meant, site, onToday }: EntryDayProps) {
  const { copy } = useMobileCopy();
  const nameOfSite = useSiteNames();
  const earlierSite = site && meant?.projectId !== site && meant?.projectId;
  const isOfToday = !useEarlierShift(meant?.at);
  if (!meant || (isOfToday && !meant.corrects && !earlierSite)) return null;
  const day = formatRomaniaDay(toRomaniaDateKey(meant.at));
  const ofToday = isOfToday ? 'E de pe șantierul nou' : 'E de azi';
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
