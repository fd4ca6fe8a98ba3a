/*
 * Shows a card with a machine's site, its holder and its deadlines, read from a loose record.
 * MachineFacts checks the fields and drops what is missing before anything is drawn, then passes
 * the deadlines that remain to DeadlineLines. Without a place and without deadlines there is no
 * card at all.
 */
import { View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import type { MachineDeadline } from '@/services/fieldWork/machines/siteMachines';
import { deadlineWords, isDeadline, machineHolderWords } from '@/services/fieldWork/machines/wording';
import { type PlainRecord, textOrNull } from '@/utils/plainData';
import { type OfficeMoment, officeTime } from '@/utils/time';
import { fieldLayout, IconLine } from '../fieldWork/pieces';
import { type } from '../pageStyles';
import { CopyText, FontScaleText } from '../text';

const DEADLINES_SHOWN = 3;

export function DeadlineLines({ deadlines, now }: { deadlines: readonly MachineDeadline[]; now: OfficeMoment }) {
  // Takes the first three as they come, without sorting, so the caller's order decides which are
  // seen.
  return deadlines.slice(0, DEADLINES_SHOWN).map((deadline) => {
    // The words must exist for each deadline passed in, as a null would throw right here.
    // MachineFacts filters with isDeadline beforehand; another caller has to do the same. Kind and
    // due time together form the key, so that pair should not repeat.
    const { text, late } = deadlineWords(deadline, now)!;
    return (
      <FontScaleText key={`${deadline.kind}:${deadline.dueAt}`} style={late ? type.warning : type.muted}>
        {text}
      </FontScaleText>
    );
  });
}

/** Where a machine is, who has it and what falls due, from a payload in which anything may be missing. */
export function MachineFacts({ payload, now = officeTime.now() }: { payload: PlainRecord; now?: OfficeMoment }) {
  const { copy } = useMobileCopy();
  const site = textOrNull(payload.projectName);
  // Site and holder are each optional; filtering first keeps a missing one from leaving a stray
  // separator.
  const place = [site && copy('Pe {{site}}', { site }), machineHolderWords(payload)].filter(Boolean);
  const deadlines = Array.isArray(payload.deadlines) ? payload.deadlines.filter(isDeadline) : [];
  if (place.length === 0 && deadlines.length === 0) return null;
  return (
    <View accessibilityLabel={place.join(', ')} style={fieldLayout.card}>
      {place.length > 0 && <IconLine icon="location-outline" text={place.join(' · ')} />}
      {deadlines.length > 0 && (
        <View>
          <CopyText style={type.kicker}>Termene</CopyText>
          <DeadlineLines deadlines={deadlines} now={now} />
        </View>
      )}
    </View>
  );
}
