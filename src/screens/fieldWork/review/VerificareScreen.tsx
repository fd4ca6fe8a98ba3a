/*
 * Shows the queue of tasks waiting for a site chief's decision, one card for each row, with pull
 * to refresh. The outer component only ties the queue to the signed-in owner, while the inner one
 * holds the review state and hands the same object to all the cards.
 */
import { ActivityIndicator, RefreshControl } from 'react-native';
import { Banner } from '@/components/fieldWork/pieces';
import { Page } from '@/components/Page';
import { type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { CopyText } from '@/components/text';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { useMobileCopy } from '@/i18n';
import { TONES } from '@/theme/ink';
import { ReviewCard } from './ReviewCard';
import { useReview } from './useReview';

/** A site chief accepts reported work, or sends it back. Online only. */
export function VerificareScreen() {
  const { companyId, workerId } = useSessionOwner();
  // Another company or worker gives another key, so React mounts a new queue and the open decision
  // and message of the previous owner are dropped.
  return <ReviewQueue key={JSON.stringify([companyId, workerId])} />;
}

function ReviewQueue() {
  const { copy } = useMobileCopy();
  const review = useReview();
  const { message } = review;
  // The loading sign, the failure banner and the rows are each tested on their own, so a failed
  // read does not by itself hide rows that are still held.
  const { answer: queue, state, hasFailed } = review.queue;
  return (
    <Page
      title={copy('De verificat')}
      message={message}
      refreshControl={<RefreshControl onRefresh={review.refresh} refreshing={review.isRefreshing} />}
    >
      {state === 'loading' && <ActivityIndicator color={TONES.blue.base} size="large" />}
      {hasFailed && (
        <Banner
          icon="cloud-offline-outline"
          isWarning
          text={copy('Lista nu se poate citi acum. Ai nevoie de semnal, iar serverul trebuie să fie la zi.')}
        >
          <TextLink label={copy('Încearcă din nou')} onPress={review.refresh} />
        </Banner>
      )}
      {queue && (
        <>
          {queue.rows.length === 0 && <CopyText style={type.muted}>Nimic de verificat acum.</CopyText>}
          {queue.rows.map((row) => (
            <ReviewCard key={row.taskId} review={review} row={row} />
          ))}
          {queue.coverage === 'partial' && (
            <CopyText style={type.small}>
              Sunt afișate cele mai recente. Restul se văd după ce le decizi pe acestea.
            </CopyText>
          )}
        </>
      )}
    </Page>
  );
}
