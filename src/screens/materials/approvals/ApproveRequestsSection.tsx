/*
 * Draws the whole page as one FlatList, with the requests to approve as its rows and the rest of
 * the page as header and footer. useApprovals holds the list, the running decision and which
 * request is being rejected; the cards receive that object and call act, beginRejection and
 * cancelRejection on it. The text of a reason is kept by the rejection form alone, so that typing
 * does not redraw the list.
 */
import { type ReactElement, useEffect, useRef } from 'react';
import { FlatList, type RefreshControlProps, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Button } from '@/components/Button';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { SCREENS_MOUNTED, type } from '@/components/pageStyles';
import { SectionLabel } from '@/components/SectionLabel';
import { TextField } from '@/components/TextField';
import { CopyText, FontScaleText } from '@/components/text';
import { useEntered } from '@/hooks/useEntered';
import { useMobileCopy } from '@/i18n';
import { amountWords } from '@/services/materials/amountWords';
import { isUrgent, LONGEST_REASON, type RequestToApprove, SHORTEST_REASON } from '@/services/materials/approvals';
import { TONES } from '@/theme/ink';
import { type Approvals, type ApprovalsOptions, REJECTION_FORM, useApprovals } from './useApprovals';

/**
 * Whatever is not about the layout of the page belongs to ApprovalsOptions and goes on to
 * useApprovals as it came.
 */
interface ApproveRequestsSectionProps extends ApprovalsOptions {
  /** What else is on the page, above these requests and below them. */
  above?: ReactElement;
  below?: ReactElement;
  /** Each new one brings what is below into view, where it is told what became of a press. */
  answeredBelow?: object | null;
  refreshControl?: ReactElement<RefreshControlProps>;
}

/**
 * The requests that the worker decides, on the page that scrolls with them: a chief may have hundreds, of which only those
 * that he sees are mounted. Online only; nothing is shown to whoever decides none.
 */
export function ApproveRequestsSection({
  above,
  below,
  answeredBelow,
  refreshControl,
  ...options
}: ApproveRequestsSectionProps) {
  const { copy } = useMobileCopy();
  const { bottom } = useSafeAreaInsets();
  const approvals = useApprovals(options);
  const { rows, waitingCount, isPartial, outcome } = approvals;
  const list = useRef<FlatList>(null);
  // Measured by the layout callbacks and read only when scrolling. It is one mutable object from a
  // ref, because a state would redraw the list at each measurement, and its identity stays the
  // same, so the effect runs for answeredBelow alone.
  const heights = useRef({ page: 0, below: 0 }).current;
  useEffect(() => {
    // The footer comes last and the list has no padding after it, so its top is the full height
    // less its own: with a page of 2000 and a footer of 600 the list goes to 1400. Padding added
    // at the bottom of the content would shift this.
    if (answeredBelow) list.current?.scrollToOffset({ offset: heights.page - heights.below, animated: false });
  }, [answeredBelow, heights]);
  // Text, as it may carry a plus: 300 waiting in a partial list reads '300+', in a complete one
  // '300'.
  const count = `${waitingCount}${isPartial ? '+' : ''}`;
  return (
    <FlatList
      ref={list}
      contentContainerStyle={[fieldLayout.page, { gap: 0, paddingTop: 8, paddingBottom: 0 }]}
      data={rows}
      keyboardShouldPersistTaps="handled"
      keyExtractor={({ requestId }) => requestId}
      ListHeaderComponent={
        <View style={styles.above}>
          {above}
          {waitingCount > 0 && (
            <View accessibilityLabel={copy('De aprobat')}>
              <SectionLabel title={copy('De aprobat · {{count}}', { count })} />
            </View>
          )}
          {outcome && (
            <FontScaleText accessibilityLiveRegion="polite" style={outcome.kind === 'error' ? type.warning : type.body}>
              {copy(outcome.text, outcome.params)}
            </FontScaleText>
          )}
        </View>
      }
      ListFooterComponent={
        <View
          onLayout={({ nativeEvent }) => {
            // Includes the inset and padding at the bottom, which sit inside this view for the
            // sake of the scroll offset.
            heights.below = nativeEvent.layout.height;
          }}
          style={[styles.below, { paddingBottom: bottom + 32 }]}
        >
          {waitingCount > 0 && isPartial && (
            <CopyText style={type.small}>Sunt afișate primele cereri de pe fiecare șantier.</CopyText>
          )}
          {below}
        </View>
      }
      onContentSizeChange={(_, height) => {
        heights.page = height;
      }}
      refreshControl={refreshControl}
      renderItem={({ item }) => (approvals.isWaiting(item) ? <ApprovalCard row={item} approvals={approvals} /> : null)}
      windowSize={SCREENS_MOUNTED}
    />
  );
}

/**
 * Has three faces. A request of the worker himself shows a note and no buttons; one being rejected
 * shows the reason form; any other shows the two buttons. While a decision is being sent the
 * buttons on all cards are disabled, but only the card it concerns says so.
 */
function ApprovalCard({ row, approvals }: { row: RequestToApprove; approvals: Approvals }) {
  const { copy } = useMobileCopy();
  // moreLines counts the materials that are not among lines; where it is absent nothing is added
  // to the text.
  const { requestId, lines, moreLines = 0 } = row;
  const { sendingId } = approvals;
  const { pair } = fieldLayout;
  const asked = lines.map(
    ({ materialName, quantity, unit }) => `${amountWords(quantity, unit)} ${materialName.toLocaleLowerCase('ro-RO')}`,
  );
  // Missing or empty facts drop out before joining, so no separator is left without words beside
  // it.
  const facts = [row.projectName, row.taskTitle, row.requesterName].filter(Boolean);
  return (
    <View style={[fieldLayout.card, styles.card]}>
      <FontScaleText style={type.strong}>
        {asked.join(', ')}
        {moreLines > 0 && ` ${copy('și încă {{count}}', { count: moreLines })}`}
      </FontScaleText>
      <FontScaleText style={type.small}>
        {facts.join(' · ')}
        {isUrgent(row.urgency) && (
          <>
            {' · '}
            <FontScaleText style={{ color: TONES.amber.base }}>{copy('urgentă')}</FontScaleText>
          </>
        )}
      </FontScaleText>
      {row.yours && <CopyText style={type.muted}>Cererea ta o aprobă altcineva.</CopyText>}
      {!row.yours && approvals.rejectingId === requestId && <Rejection row={row} approvals={approvals} />}
      {!row.yours && approvals.rejectingId !== requestId && (
        <View style={pair}>
          <Button
            label={copy('Respinge')}
            isDisabled={sendingId !== null}
            onPress={() => approvals.beginRejection(requestId)}
            isHalf
            variant="outline"
          />
          <Button
            label={copy(sendingId === requestId ? 'Se trimite…' : 'Aprobă')}
            isDisabled={sendingId !== null}
            onPress={() => approvals.act(row)}
            isHalf
            variant="secondary"
          />
        </View>
      )}
    </View>
  );
}

/** What he types is drawn here alone. */
function Rejection({ row, approvals }: { row: RequestToApprove; approvals: Approvals }) {
  const { copy } = useMobileCopy();
  // Kept under the form name and the requestId, the same pair under which useApprovals clears the
  // draft once the decision is accepted. Changing one side alone would leave old reasons behind.
  const [reason, setReason] = useEntered(REJECTION_FORM, row.requestId, '');
  // The trimmed text is both measured and sent, so spaces do not help a short reason over the
  // minimum.
  const given = reason.trim();
  // Giving up empties the draft as well as closing the form. Beginning to reject another request
  // only moves the form there and leaves this text alone.
  const giveUp = () => {
    setReason('');
    approvals.cancelRejection();
  };
  return (
    <>
      <TextField
        accessibilityLabel={copy('Motivul respingerii')}
        placeholder={copy('De ce o respingi? (o vede cine a cerut)')}
        maxLength={LONGEST_REASON}
        multiline
        value={reason}
        onChangeText={setReason}
      />
      <View style={fieldLayout.pair}>
        <Button label={copy('Renunță')} onPress={giveUp} isHalf variant="outline" />
        <Button
          label={copy('Respinge')}
          isDisabled={given.length < SHORTEST_REASON || approvals.sendingId !== null}
          onPress={() => approvals.act(row, given)}
          isHalf
          variant="secondary"
        />
      </View>
    </>
  );
}

/**
 * The space between requests is a margin of the card, with the gap of the list at 0: a decided row
 * stays in the data but draws null, and a gap would still leave a hole for it.
 */
const styles = StyleSheet.create({
  above: { gap: 18, paddingBottom: 10 },
  card: { marginBottom: 10 },
  below: { gap: 18, paddingTop: 8 },
});
