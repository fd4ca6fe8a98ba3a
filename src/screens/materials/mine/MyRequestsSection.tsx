/*
 * Draws the worker's own requests and lets him page further or withdraw one. The hook
 * useMyRequests owns the list, the message and the withdrawal; the components here keep no state.
 * The section hands the hook's whole result to each card, so that a card can compare its id with
 * the one being confirmed and the one being withdrawn.
 */
import { View } from 'react-native';
import { Button } from '@/components/Button';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { materialSheetStyles as styles } from '@/components/materials/materialSheetStyles';
import { layout, type } from '@/components/pageStyles';
import { SectionLabel } from '@/components/SectionLabel';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { amountWords } from '@/services/materials/amountWords';
import { isUrgent } from '@/services/materials/approvals';
import { type MyRequestRow, requestTitle, requestWhereWords } from '@/services/materials/myMaterials';
import { type MyRequests, type MyRequestsOptions, useMyRequests } from './useMyRequests';
import { WHERE_STYLES } from './whereStyles';

/** The requests that the worker made, each with where it is now. */
export function MyRequestsSection(options: MyRequestsOptions) {
  const { copy } = useMobileCopy();
  // Called once for the section: the cards share this one result, so asking to withdraw one
  // request takes the question back from another.
  const requests = useMyRequests(options);
  const { list, error, isLoadingMore } = requests;
  // Until the first reading answers there is nothing to draw. An empty list that was read does
  // draw, with a hint on how to make a request.
  if (!list) return null;
  return (
    <View style={fieldLayout.group}>
      <SectionLabel title={copy('Cererile mele')} />
      {list.rows.length === 0 && (
        <CopyText style={styles.hint}>Nu ai cereri încă. „Cerere nouă” le trimite la birou.</CopyText>
      )}
      {list.rows.map((row) => (
        <MyRequestCard key={row.requestId} row={row} requests={requests} />
      ))}
      {error && (
        <FontScaleText accessibilityRole="alert" style={styles.error}>
          {copy(error)}
        </FontScaleText>
      )}
      {!list.isDone && (
        <Button
          variant="outline"
          label={copy('Mai multe')}
          accessibilityLabel={copy('Mai multe cereri')}
          isBusy={isLoadingMore}
          onPress={requests.more}
        />
      )}
    </View>
  );
}

/**
 * One card for a request. Its withdraw button works in two presses: the first makes it the
 * confirming one, which turns the button into a red question, and the second sends the withdrawal.
 * Both presses call the same function, and the hook tells them apart. The approved quantity is
 * shown in place of the requested one as soon as there is one, also when it is 0, because `??`
 * passes over null and undefined alone.
 */
function MyRequestCard({ row, requests }: { row: MyRequestRow; requests: MyRequests }) {
  const { copy } = useMobileCopy();
  // Lines beyond those in the row are told as a count; a row without that count is taken to have
  // none.
  const { requestId, requestNumber: number, taskTitle: task, moreLines = 0 } = row;
  const where = requestWhereWords(row);
  // Stays true after a failed withdrawal, so the next press sends it again without asking a second
  // time.
  const isConfirming = requests.confirmingId === requestId;
  return (
    <View style={fieldLayout.card}>
      <FontScaleText numberOfLines={2} style={type.strong}>
        {requestTitle(row)}
        {!!task && ` ${copy('pentru {{task}}', { task })}`}
      </FontScaleText>
      <FontScaleText style={type.small}>
        {[number, row.projectName, isUrgent(row.urgency) && copy('urgentă')].filter(Boolean).join(' · ')}
      </FontScaleText>
      {row.lines.map(({ itemId, materialName, quantityApproved, quantity, unit }) => (
        <View key={itemId} style={layout.row}>
          <FontScaleText style={[type.body, layout.grow]}>{materialName}</FontScaleText>
          <FontScaleText style={type.strong}>{amountWords(quantityApproved ?? quantity, unit)}</FontScaleText>
        </View>
      ))}
      {moreLines > 0 && (
        <FontScaleText style={styles.hint}>{copy('și încă {{count}}', { count: moreLines })}</FontScaleText>
      )}
      <FontScaleText style={WHERE_STYLES[where.tone]}>{where.text}</FontScaleText>
      {row.canCancel && (
        <Button
          variant={isConfirming ? 'danger' : 'outline'}
          label={copy(isConfirming ? 'Sigur o retrag' : 'Retrage cererea')}
          accessibilityLabel={copy(isConfirming ? 'Sigur retrag cererea {{number}}' : 'Retrage cererea {{number}}', {
            number,
          })}
          isBusy={requests.withdrawingId === requestId}
          onPress={() => requests.withdraw(row)}
        />
      )}
    </View>
  );
}
