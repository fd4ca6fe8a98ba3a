/*
 * Lists the worker's leave requests and joins them with the withdrawals still stored on the phone.
 * A withdrawal whose request is not among the loaded rows gets a card of its own at the top;
 * otherwise it shows inside the card of its row. The components keep no state: saving, waiting and
 * confirming are all read from the screen state. Since that holds a single confirmingId, at most
 * one card asks for confirmation at a time.
 */
import { StyleSheet, View } from 'react-native';
import { Icon, type IconName } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy, useTranslation } from '@/i18n';
import { isRead } from '@/services/foundation/readState';
import { isLeaveType } from '@/services/submissions';
import { TONES, type ToneName } from '@/theme/ink';
import { leaveStatusKey, periodText } from '@/utils/leaveDisplay';
import { type AbsenceRow, isInConflict, LEAVE_LABELS } from './leaveRules';
import { Remark } from './Remark';
import type { LeaveScreenState } from './useLeaveScreen';

export function LeaveRequests({ screen }: { screen: LeaveScreenState }) {
  const { copy } = useMobileCopy();
  const { t } = useTranslation();
  const { absences, queued } = screen;
  const isUnanswered = !isRead(absences.state);
  // A row can be absent because nothing has loaded or because it is on a later page. Once it
  // arrives, the separate card gives way to the row's own. With withdrawals for A and B and a row
  // for B only, just A gets a card here.
  const withoutRow = queued.withdrawals.filter(
    ({ payload }) => !absences.rows.some(({ _id }) => _id === payload.absenceId),
  );
  // Queued requests count too, although they are not listed here, so the empty notice does not
  // contradict one that waits on the phone. It also waits for an answer, because no rows before
  // then proves nothing.
  const hasNone = absences.rows.length + queued.withdrawals.length + queued.requests.length === 0;
  return (
    <>
      <CopyText accessibilityRole="header" style={[type.heading, styles.heading]}>
        Cererile tale
      </CopyText>
      {withoutRow.map(({ id, leavePeriod }) => (
        <View key={id} style={[layout.card, styles.card]}>
          {leavePeriod && (
            <View>
              <CopyText style={type.strong}>
                {isLeaveType(leavePeriod.type) ? LEAVE_LABELS[leavePeriod.type] : 'Cerere de concediu'}
              </CopyText>
              <FontScaleText style={type.small}>{periodText(leavePeriod)}</FontScaleText>
            </View>
          )}
          <WaitingWithdrawal onRetry={screen.retrySending} />
        </View>
      ))}
      {isUnanswered && (
        <CopyText style={type.muted}>
          {absences.state === 'loading' ? 'Se încarcă…' : 'Nu ești conectat la internet acum.'}
        </CopyText>
      )}
      {!isUnanswered && hasNone && (
        <Remark
          icon="file-tray-outline"
          title={t('workerScreens.emptyRequests')}
          text={t('workerScreens.emptyRequestsHint')}
        />
      )}
      {absences.rows.map((row) => (
        <RequestCard key={row._id} row={row} screen={screen} />
      ))}
      {absences.hasMore && <TextLink label={copy('Mai multe cereri')} onPress={absences.loadMore} />}
    </>
  );
}

/**
 * Any other status, known or not, gets the neutral look, so an unexpected value still draws a
 * card.
 */
function statusLook(status: string): { icon: IconName; tone: ToneName } {
  if (status === 'approved') return { icon: 'checkmark-circle-outline', tone: 'green' };
  if (status === 'pending') return { icon: 'time-outline', tone: 'amber' };
  return { icon: 'information-circle-outline', tone: 'neutral' };
}

/**
 * A type outside the known ones is shown as its raw code. The rejection reason is free text from
 * the row, so it is printed as it is and only its prefix is looked up.
 */
function RequestCard({ row, screen }: { row: AbsenceRow; screen: LeaveScreenState }) {
  const { copy } = useMobileCopy();
  const { t } = useTranslation();
  const { icon, tone } = statusLook(row.status);
  const color = TONES[tone].base;
  return (
    <View style={[layout.card, styles.card]}>
      <View>
        <FontScaleText style={type.strong}>
          {isLeaveType(row.type) ? copy(LEAVE_LABELS[row.type]) : row.type}
        </FontScaleText>
        <FontScaleText style={type.small}>
          {`${periodText(row)} · ${t('workerScreens.leaveDays', { count: row.days })}`}
        </FontScaleText>
      </View>
      <View style={layout.row}>
        <Icon name={icon} size={22} color={color} />
        <FontScaleText style={[type.strong, layout.grow, { color }]}>
          {t(`workerScreens.status.${leaveStatusKey(row.status)}`)}
        </FontScaleText>
      </View>
      {!!row.rejectionReason && (
        <FontScaleText style={type.body}>{`${copy('Răspuns:')} ${row.rejectionReason}`}</FontScaleText>
      )}
      <Withdrawal row={row} screen={screen} />
    </View>
  );
}

/**
 * Picks one of five views, and the order of the checks decides which: being saved, waiting in the
 * queue, not allowed, not yet asked, asking for confirmation.
 */
function Withdrawal({ row, screen }: { row: AbsenceRow; screen: LeaveScreenState }) {
  const { copy } = useMobileCopy();
  const waiting = screen.withdrawalOf(row);
  // Saving comes first because the id is marked before the queue can list the withdrawal.
  if (screen.savingIds.includes(row._id)) return <Remark icon="phone-portrait-outline" title={copy('Se salvează…')} />;
  if (waiting) return <WaitingWithdrawal isConflict={isInConflict(row, waiting)} onRetry={screen.retrySending} />;
  // Reached by requests already decided, and also while the queue is unread, when a stored
  // withdrawal could not be seen.
  if (!screen.canWithdraw(row)) return null;
  // The first press merely records this row's id. Pressing the link on another row replaces it,
  // which closes the question here.
  if (screen.confirmingId !== row._id) {
    return <TextLink tone="amber" label={copy('Retrage cererea')} onPress={() => screen.setConfirmingId(row._id)} />;
  }
  // Confirming needs no reset of confirmingId, since withdraw clears it before anything else.
  return (
    <View>
      <CopyText style={type.body}>O cerere retrasă nu mai poate fi aprobată.</CopyText>
      <TextLink tone="amber" label={copy('Confirmă retragerea')} onPress={() => screen.withdraw(row)} />
      <TextLink label={copy('Păstrează cererea')} onPress={() => screen.setConfirmingId(null)} />
    </View>
  );
}

/**
 * A card without a row leaves isConflict at false, as there is no status or revision to compare.
 * Retrying is not limited to this withdrawal: both callers pass retrySending, which asks for the
 * whole queue to be sent.
 */
function WaitingWithdrawal({ isConflict = false, onRetry }: { isConflict?: boolean; onRetry: () => void }) {
  const { copy } = useMobileCopy();
  return (
    <Remark
      icon={isConflict ? 'alert-circle-outline' : 'phone-portrait-outline'}
      tone={isConflict ? 'amber' : 'neutral'}
      title={copy(isConflict ? 'Retragere de verificat' : 'Retragere în așteptare')}
      text={copy(
        isConflict
          ? 'Cererea s-a schimbat între timp. Discută cu responsabilul; retragerea nu este confirmată.'
          : 'Salvată pe telefon. Așteptăm confirmarea retragerii.',
      )}
    >
      <TextLink label={copy('Reîncearcă trimiterea')} onPress={onRetry} />
    </Remark>
  );
}

const styles = StyleSheet.create({ heading: { marginTop: 10 }, card: { gap: 10 } });
