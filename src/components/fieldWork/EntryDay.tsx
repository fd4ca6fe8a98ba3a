import { useEarlierShift } from '@/hooks/hours/useEarlierShift';
import { useOwnSites } from '@/hooks/sites/useOwnSites';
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

function SiteOfThen({ id }: { id: string }) {
  const { copy } = useMobileCopy();
  const { sites } = useOwnSites();
  const name = sites.find(({ _id }) => _id === id)?.name ?? copy('Șantierul de atunci');
  return <FontScaleText style={type.strong}>{name}</FontScaleText>;
}

/** For which day and site a form counts that was begun on another one, or takes the place of a refused entry. */
export function EntryDay({ meant, site, onToday }: EntryDayProps) {
  const { copy } = useMobileCopy();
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
      {earlierSite && <SiteOfThen id={earlierSite} />}
      <TextLink label={copy(meant.corrects ? 'E alta, de azi' : ofToday)} onPress={() => onToday()} />
    </Banner>
  );
}
