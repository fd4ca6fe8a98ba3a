/*
 * Presents one recorded visit in a dark sheet, headed by its project's name or, without one, by a
 * general title. The lines come from describeEntryDetails, which leaves out what the entry does
 * not record, so this component only lays them out. It keeps no state: the caller chooses the
 * entry and gets both closing and disputing back through callbacks.
 */
import { StyleSheet, View } from 'react-native';
import { DisputeButton } from '@/components/hours/DisputeButton';
import { look } from '@/components/hours/look';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { WorkerSheet } from '@/components/WorkerSheet';
import { useMobileCopy } from '@/i18n';
import type { DisplayTimeEntry } from '@/services/hours/timeEntryDisplay';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { describeEntryDetails } from './entryDetails';

interface EntryDetailSheetProps {
  entry: DisplayTimeEntry | null | undefined;
  visible: boolean;
  onClose(): void;
  /**
   * Without it the sheet has no dispute button.
   */
  onDispute?(): void;
}

export function EntryDetailSheet({ entry, visible, onClose, onDispute }: EntryDetailSheetProps) {
  const { copy } = useMobileCopy();
  // Stands after the hook, which must run on every render. The caller may pass visible as true
  // with no entry chosen; nothing is drawn then.
  if (!entry) return null;
  return (
    <WorkerSheet dark onClose={onClose} title={entry.projectName || copy('Detalii zi')} visible={visible}>
      <View style={styles.lines}>
        {describeEntryDetails(entry).map(({ label, value, tone = 'ink' }) => (
          <View key={label} style={[layout.row, styles.line]}>
            <FontScaleText style={type.small}>{label}</FontScaleText>
            <FontScaleText
              numberOfLines={2}
              style={[look.label, layout.grow, styles.value, { color: TONES[tone].base }]}
            >
              {value}
            </FontScaleText>
          </View>
        ))}
      </View>
      {onDispute && <DisputeButton label={copy('Contestă această zi')} onPress={onDispute} />}
    </WorkerSheet>
  );
}

const styles = StyleSheet.create({
  lines: { marginBottom: 16 },
  line: { paddingVertical: 13, borderBottomWidth: 1, borderBottomColor: INK_SURFACES.surfaceHair },
  value: { textAlign: 'right' },
});
