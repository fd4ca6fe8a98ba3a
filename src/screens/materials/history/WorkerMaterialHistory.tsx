/*
 * Shows the worker's requests as a paged history, grouped in sections, with the items of one
 * request open at a time. The outer component reads the connection and wraps the page in a
 * boundary; the page reads the rows, and the caller draws each card around the details built here.
 * Those details mount RequestItems when opened, so the items of a request are read on demand. A
 * failed page read replaces the whole list, and an empty one is told apart from one that is still
 * loading or offline.
 */
import { type ReactNode, useState } from 'react';
import { ActivityIndicator, View } from 'react-native';
import { Button } from '@/components/Button';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { type } from '@/components/pageStyles';
import { SectionLabel } from '@/components/SectionLabel';
import { CopyText } from '@/components/text';
import { useLivePages } from '@/hooks/useLivePages';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { useReportedRefusal } from '@/hooks/useReportedRefusal';
import { useMobileCopy } from '@/i18n';
import { historySections } from '@/services/materials/requestHistory';
import type { MaterialRequestRecord } from '@/services/materials/requestRecord';
import { GN_ACCENTS } from '@/theme/ink';
import { Remark } from '../../leave/Remark';
import { HistoryBoundary } from './HistoryBoundary';
import { HistoryError } from './HistoryError';
import { RequestItems } from './RequestItems';

/**
 * Handed to useLivePages as the size of a page.
 */
const PAGE_SIZE = 20;

interface HistoryPageProps {
  isOnline: boolean;
  /** Material work of the worker still waits on the phone: a history without rows is not all there is. */
  hasLocalRequests: boolean;
  /** The request whose receipt is being confirmed. */
  confirmingId: string | null;
  /**
   * Receives the record that RequestItems has read, with its items, once the worker presses
   * confirm there.
   */
  onConfirm(request: MaterialRequestRecord): void;
  /** The card of a row, around the given details. */
  renderRequest(row: MaterialRequestRecord, details: ReactNode): ReactNode;
}

/** The worker's requests page by page, for when the newer list cannot be read. It changes nothing. */
export function WorkerMaterialHistory(page: Omit<HistoryPageProps, 'isOnline'>) {
  // Read once here and passed down, so the warning, the items and the button for more rows agree
  // about the connection.
  const isOnline = usePhoneIsOnline();
  return (
    <View style={fieldLayout.group}>
      {!isOnline && (
        <CopyText accessibilityLiveRegion="polite" style={type.warning}>
          Fără internet. Istoricul afișat nu este actualizat; confirmarea primirii așteaptă conexiunea.
        </CopyText>
      )}
      <HistoryBoundary>
        <HistoryPage isOnline={isOnline} {...page} />
      </HistoryBoundary>
    </View>
  );
}

/**
 * The rest, `items`, holds confirmingId and onConfirm, which go unchanged to RequestItems.
 */
function HistoryPage({ isOnline, hasLocalRequests, renderRequest, ...items }: HistoryPageProps) {
  const { copy } = useMobileCopy();
  const history = useLivePages<MaterialRequestRecord>('materialRequests:listForSessionPage', {}, PAGE_SIZE);
  // One id and not a set: opening a second request closes the first, which unmounts its items and
  // their query.
  const [openId, setOpenId] = useState<string | null>(null);
  // The cause is reported, and not the wrapper around it, because the refusal code that
  // HistoryError looks up sits on the cause.
  useReportedRefusal(history.error?.cause, 'WorkerMaterialHistory');
  if (history.error) return <HistoryError error={history.error.cause} onRetry={history.retry} />;
  const { state } = history;
  // Both states end here, so the text about having no requests cannot appear before the rows have
  // been read.
  if (state === 'loading' || state === 'offline') {
    return (
      <>
        <Remark
          icon="time-outline"
          title={copy(state === 'loading' ? 'Îți căutăm cererile…' : 'Istoricul așteaptă conexiunea')}
        />
        {state === 'loading' && <ActivityIndicator color={GN_ACCENTS.lime} />}
      </>
    );
  }

  // Builds the toggle and, when open, the items of one row. The items have a boundary of their
  // own: if they fail to draw, the other rows stay usable.
  function detailsOf({ _id, requestNumber }: MaterialRequestRecord) {
    const isOpen = _id === openId;
    // The number goes into the accessibility label so that a screen reader can tell the otherwise
    // equal buttons apart; a request without a number gets an empty one.
    const number = { number: requestNumber ?? '' };
    return (
      <>
        <Button
          variant="ghost"
          size="sm"
          label={copy(isOpen ? 'Ascunde articolele' : 'Vezi articolele')}
          accessibilityLabel={copy(
            isOpen ? 'Ascunde articolele cererii {{number}}' : 'Vezi articolele cererii {{number}}',
            number,
          )}
          aria-expanded={isOpen}
          icon={isOpen ? 'chevron-up' : 'chevron-down'}
          onPress={() => setOpenId(isOpen ? null : _id)}
        />
        {isOpen && (
          <HistoryBoundary>
            <RequestItems requestId={_id} isOnline={isOnline} {...items} />
          </HistoryBoundary>
        )}
      </>
    );
  }

  const { rows, hasMore, isLoadingMore, loadMore } = history;
  // Loading counts as having more, so the button stays in place and shows that it is busy while
  // the next page is fetched. The list can have no rows and still have further pages, which is why
  // the text above the button has two wordings.
  const hasFurther = hasMore || isLoadingMore;
  return (
    <>
      {historySections(rows).map((section) => (
        <View key={section.title} style={fieldLayout.group}>
          <SectionLabel title={copy(section.title)} />
          {section.rows.map((row) => (
            <View key={row._id}>{renderRequest(row, detailsOf(row))}</View>
          ))}
        </View>
      ))}
      {state === 'empty' && !hasLocalRequests && (
        <Remark
          icon="cube-outline"
          title={copy('Nicio cerere accesibilă')}
          text={copy('Cererile tale pentru locațiile la care ai acces vor apărea aici. Poți începe cu Cerere nouă.')}
        />
      )}
      {hasFurther && (
        <>
          <CopyText accessibilityLiveRegion="polite" style={type.small}>
            {rows.length > 0
              ? 'Mai există cereri în istoric.'
              : 'Nu sunt cereri în această parte a istoricului. Poți continua căutarea.'}
          </CopyText>
          <Button
            variant="outline"
            label={copy(isLoadingMore ? 'Se încarcă…' : 'Mai multe cereri')}
            isBusy={isLoadingMore}
            isDisabled={!isOnline}
            onPress={loadMore}
          />
        </>
      )}
    </>
  );
}
