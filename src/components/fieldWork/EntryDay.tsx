import { useOfficeToday } from '@/hooks/useTicking';
import { useMobileCopy } from '@/i18n';
import type { Meant } from '@/services/foundation/drafts/meant';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { formatRomaniaDay } from '@/utils/workerDate';
import { TextLink } from '../TextLink';
import { Banner } from './pieces';

interface EntryDayProps {
  meant: Meant | undefined;
  onToday(): void;
}

/** For which day a form counts that was begun on another one, or takes the place of a refused entry. */
export function EntryDay({ meant, onToday }: EntryDayProps) {
  const { copy } = useMobileCopy();
  const today = useOfficeToday();
  const dayKey = toRomaniaDateKey(meant?.at);
  if (!meant || (dayKey >= today && !meant.corrects)) return null;
  const day = formatRomaniaDay(dayKey);
  return (
    <Banner
      icon="calendar-outline"
      text={copy(meant.corrects ? 'În locul celei refuzate, pentru {{day}}' : 'Pentru {{day}}', { day })}
    >
      <TextLink label={copy(meant.corrects ? 'E alta, de azi' : 'E de azi')} onPress={() => onToday()} />
    </Banner>
  );
}
