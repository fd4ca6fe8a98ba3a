import { View } from 'react-native';
import { Button } from '@/components/Button';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { type } from '@/components/pageStyles';
import { SectionLabel } from '@/components/SectionLabel';
import { TextField } from '@/components/TextField';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { amountWords } from '@/services/materials/amountWords';
import { isUrgent, LONGEST_REASON, type RequestToApprove } from '@/services/materials/approvals';
import { TONES } from '@/theme/ink';
import { type Approvals, type ApprovalsOptions, useApprovals } from './useApprovals';

/** The requests of the site that the worker decides. Online only; nothing is shown to whoever decides none. */
export function ApproveRequestsSection(options: ApprovalsOptions) {
  const { copy } = useMobileCopy();
  const approvals = useApprovals(options);
  const { list, outcome } = approvals;
  const told = outcome && (
    <FontScaleText accessibilityLiveRegion="polite" style={outcome.kind === 'error' ? type.warning : type.body}>
      {copy(outcome.text, outcome.params)}
    </FontScaleText>
  );
  if (!list?.rows.length) return told;
  const count = `${list.rows.length}${list.partial ? '+' : ''}`;
  return (
    <View accessibilityLabel={copy('De aprobat')} style={fieldLayout.group}>
      <SectionLabel title={copy('De aprobat · {{count}}', { count })} />
      {told}
      {list.rows.map((row) => (
        <ApprovalCard key={row.requestId} row={row} approvals={approvals} />
      ))}
      {list.partial && <CopyText style={type.small}>Sunt afișate primele cereri de pe fiecare șantier.</CopyText>}
    </View>
  );
}

function ApprovalCard({ row, approvals }: { row: RequestToApprove; approvals: Approvals }) {
  const { copy } = useMobileCopy();
  const { requestId, lines, moreLines = 0 } = row;
  const { sendingId } = approvals;
  const { pair } = fieldLayout;
  const asked = lines.map(
    ({ materialName, quantity, unit }) => `${amountWords(quantity, unit)} ${materialName.toLocaleLowerCase('ro-RO')}`,
  );
  const facts = [row.projectName, row.taskTitle, row.requesterName].filter(Boolean);
  return (
    <View style={fieldLayout.card}>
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
      {!row.yours && approvals.rejectingId === requestId && (
        <>
          <TextField
            accessibilityLabel={copy('Motivul respingerii')}
            placeholder={copy('De ce o respingi? (o vede cine a cerut)')}
            maxLength={LONGEST_REASON}
            multiline
            value={approvals.reason}
            onChangeText={approvals.setReason}
          />
          <View style={pair}>
            <Button label={copy('Renunță')} onPress={approvals.cancelRejection} isHalf variant="outline" />
            <Button
              label={copy('Respinge')}
              isDisabled={!approvals.canReject}
              onPress={() => approvals.act(row, 'reject')}
              isHalf
            />
          </View>
        </>
      )}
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
            onPress={() => approvals.act(row, 'approve')}
            isHalf
          />
        </View>
      )}
    </View>
  );
}
