/*
 * Shows the worker's leave balance for a year in one of three forms, picked by what the answer
 * holds. An unavailable answer becomes a remark that explains why there is no number, an available
 * one becomes a card with the days, and no answer at all becomes a single muted line. The query
 * state matters just for that last line, so a balance already received stays on screen while the
 * state is loading or failed.
 */
import { StyleSheet, View } from 'react-native';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import type { LiveAnswer } from '@/hooks/useLiveQuery';
import { useMobileCopy, useTranslation } from '@/i18n';
import type { AnnualLeaveBalance } from './leaveRules';
import { Remark } from './Remark';

interface LeaveBalanceProps extends LiveAnswer<AnnualLeaveBalance> {
  year: number;
}

export function LeaveBalance({ answer: balance, state, year }: LeaveBalanceProps) {
  const { copy } = useMobileCopy();
  const { t } = useTranslation();
  if (balance?.kind === 'unavailable') {
    // Any reason other than 'missing' gets the conflict wording, so a new reason would read as a
    // conflict until it has a case here.
    const isMissing = balance.reason === 'missing';
    return (
      <View style={layout.card}>
        <Remark
          icon="calendar-outline"
          title={t(isMissing ? 'workerScreens.balanceMissing' : 'workerScreens.balanceConflict', { year })}
          text={t(isMissing ? 'workerScreens.balanceSetup' : 'workerScreens.balanceReview')}
        />
      </View>
    );
  }
  // This also narrows the union: the card below can read the day counts because both other cases
  // have returned.
  if (balance?.kind !== 'available') {
    return (
      <CopyText style={type.muted}>
        {state === 'loading' ? 'Se verifică soldul înregistrat…' : 'Soldul de concediu apare când revine internetul.'}
      </CopyText>
    );
  }
  return (
    <View style={[layout.card, styles.card]}>
      <FontScaleText style={type.kicker}>{`${copy('Sold CO înregistrat ·')} ${balance.year}`}</FontScaleText>
      <FontScaleText style={type.body}>
        <FontScaleText style={[type.title, styles.days]}>{balance.daysRemaining}</FontScaleText>
        {` ${t('workerScreens.remaining')}`}
      </FontScaleText>
      <FontScaleText style={type.muted}>
        {`${balance.daysUsed}  ${copy('folosite ·')} ${balance.daysEntitled}  ${copy('înregistrate')}`}
      </FontScaleText>
      <CopyText style={type.small}>Cererile în așteptare nu sunt scăzute din acest sold.</CopyText>
    </View>
  );
}

const styles = StyleSheet.create({
  card: { gap: 4 },
  days: { fontSize: 40, lineHeight: 48, fontVariant: ['tabular-nums'] },
});
