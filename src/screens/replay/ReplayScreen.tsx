/*
 * Shows a worker's recorded days, or the one day chosen from them, inside the page for internal
 * tools. useReplayDays supplies the days, the selection and the refresh, and the screen decides
 * what to show from these. Pressing a card selects its day, and going back from the detail clears
 * the selection.
 */
import { RefreshControl, View } from 'react-native';
import { Button } from '@/components/Button';
import { BusyNotice, CentredNotice } from '@/components/hours/CentredNotice';
import { InternalRoute } from '@/components/InternalRoute';
import { ListTitle } from '@/components/list';
import { layout, type } from '@/components/pageStyles';
import { CopyText } from '@/components/text';
import { WorkerErrorBoundary } from '@/components/WorkerErrorBoundary';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { useMobileCopy } from '@/i18n';
import { isRead } from '@/services/foundation/readState';
import { ToolPage } from '../tabs/ToolPage';
import { Appearing } from './Appearing';
import { DayCard } from './DayCard';
import { DayDetail } from './DayDetail';
import { useReplayDays } from './useReplayDays';

/**
 * The content sits inside both the internal route and the error boundary, so its read of the
 * database starts just when the route lets its children render.
 */
export function ReplayScreen() {
  const { copy } = useMobileCopy();
  const { workerId } = useSessionOwner();
  return (
    <InternalRoute message={copy('Înregistrările de activitate sunt o unealtă pentru echipa tehnică.')}>
      <WorkerErrorBoundary>
        <ReplayScreenContent workerId={workerId ?? ''} />
      </WorkerErrorBoundary>
    </InternalRoute>
  );
}

/**
 * While the first answer is awaited, the notice takes the whole page. After that an open day goes
 * before everything else: the list, the failure and the empty notice all wait until it is closed.
 */
function ReplayScreenContent({ workerId }: { workerId: string }) {
  const { copy } = useMobileCopy();
  const { days, selected, select, isRefreshing, refresh } = useReplayDays(workerId);
  if (days.state === 'loading') {
    return (
      <View style={[layout.page, layout.centre]}>
        <BusyNotice text={copy('Se încarcă înregistrările...')} />
      </View>
    );
  }
  // The list and the failure notice do not exclude each other: days that are still held after a
  // failed read are listed above the notice. A failure must not look like an empty list, so the
  // empty notice depends on its own state. Pulling down and the button run the same refresh.
  return (
    <ToolPage refreshControl={<RefreshControl onRefresh={refresh} refreshing={isRefreshing} />} testID="replay-screen">
      <Appearing delay={100} from="above">
        <ListTitle subtitle={copy('Înregistrări activitate')} title={copy('REPLAY')} />
      </Appearing>
      {selected ? (
        <DayDetail day={selected} onBack={() => select(null)} />
      ) : (
        days.answer?.map((day, index) => (
          <DayCard key={day.date} index={index} item={day} onPress={() => select(day)} />
        ))
      )}
      {!selected && !isRead(days.state) && (
        <>
          <CopyText style={type.muted}>Înregistrările nu pot fi citite acum.</CopyText>
          <Button label={copy('Încearcă din nou')} onPress={refresh} />
        </>
      )}
      {!selected && days.state === 'empty' && (
        <Appearing delay={200} style={layout.card}>
          <CentredNotice
            body={copy(
              'Înregistrările vor apărea aici după ce faci check-in la un proiect și activezi urmărirea activității.',
            )}
            icon="calendar-outline"
            title={copy('Nu există înregistrări')}
          />
        </Appearing>
      )}
    </ToolPage>
  );
}
