/*
 * Reads one request in full and lists its items, ending with a button to confirm receipt when the
 * record allows it. A failed read is reported and gives way to HistoryError, whose retry raises a
 * counter that goes into the query. The record read here, not the row that was listed, is what the
 * parent receives when the worker presses confirm.
 */
import { useState } from 'react';
import { View } from 'react-native';
import { Button } from '@/components/Button';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useWorkerQuery } from '@/hooks/useLiveQuery';
import { useReportedRefusal } from '@/hooks/useReportedRefusal';
import { useMobileCopy } from '@/i18n';
import type { MaterialRequestRecord } from '@/services/materials/requestRecord';
import { formatNumber } from '@/utils/formatters';
import { HistoryError } from './HistoryError';

interface RequestItemsProps {
  requestId: string;
  isOnline: boolean;
  confirmingId: string | null;
  onConfirm(request: MaterialRequestRecord): void;
}

export function RequestItems({ requestId, isOnline, confirmingId, onConfirm }: RequestItemsProps) {
  const { copy, locale } = useMobileCopy();
  // The query keeps its name and arguments on a retry, so this number is what differs between one
  // attempt and the next.
  const [tries, setTries] = useState(0);
  const { answer: request, error } = useWorkerQuery<MaterialRequestRecord>(
    'materialRequests:getRequestForSession',
    { requestId },
    tries,
  );
  useReportedRefusal(error, 'RequestItems');
  if (error !== undefined) return <HistoryError error={error} onRetry={() => setTries(tries + 1)} />;
  // No answer and no error means that the read is still open; the connection decides which wording
  // is shown.
  if (!request) {
    return (
      <CopyText accessibilityLiveRegion="polite" style={type.muted}>
        {isOnline ? 'Se încarcă articolele…' : 'Articolele se încarcă atunci când revine internetul.'}
      </CopyText>
    );
  }
  // The button needs a delivered status, a complete list and at least one item. A delivered
  // request with itemsComplete false shows its items and the warning, but no button, since the
  // worker would confirm items he cannot see.
  const { items, itemsComplete, status } = request;
  // The parent holds one id for the whole history, so this comparison keeps the busy label to the
  // request it belongs to.
  const isConfirming = confirmingId === requestId;
  return (
    <View style={fieldLayout.group}>
      {items.map(({ itemId, materialName, quantity, unit }) => (
        <View key={itemId} style={layout.row}>
          <FontScaleText style={[type.body, layout.grow]}>{materialName}</FontScaleText>
          <FontScaleText style={type.strong}>{`${formatNumber(quantity, {}, locale)} ${unit || 'buc'}`}</FontScaleText>
        </View>
      ))}
      {!itemsComplete && (
        <CopyText style={type.warning}>
          Cererea are peste 100 de articole. Cere responsabilului să o împartă înainte să confirmi primirea.
        </CopyText>
      )}
      {itemsComplete && items.length === 0 && (
        <CopyText style={type.warning}>Cererea nu are articole. Roagă responsabilul să o verifice.</CopyText>
      )}
      {status === 'delivered' && itemsComplete && items.length > 0 && (
        <Button
          variant="secondary"
          label={copy(isConfirming ? 'Se verifică…' : 'Confirmă ce ai primit')}
          accessibilityLabel={copy('Confirmă primirea materialelor')}
          isDisabled={!isOnline || isConfirming}
          onPress={() => onConfirm(request)}
        />
      )}
    </View>
  );
}
