/*
 * Lists what the worker declared as used, one card for each declaration, and draws nothing while
 * there is no answer or no row. The list is read again when the session or refreshKey changes, and
 * the state of that reading is passed up under the name 'uses', so the screen learns of a failure
 * that this section does not show.
 */
import { useEffect } from 'react';
import { View } from 'react-native';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { materialSheetStyles as styles } from '@/components/materials/materialSheetStyles';
import { layout, type } from '@/components/pageStyles';
import { SectionLabel } from '@/components/SectionLabel';
import { CopyText, FontScaleText } from '@/components/text';
import { useRead } from '@/hooks/useRead';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { useMobileCopy } from '@/i18n';
import { amountWords } from '@/services/materials/amountWords';
import { declarationWords, loadMyConsumption, type MyDeclarationRow, shortDay } from '@/services/materials/myMaterials';
import type { NoteList } from '../useMaterialsScreen';
import { WHERE_STYLES } from './whereStyles';

interface MyConsumptionSectionProps {
  /** Each change reloads the list. */
  refreshKey: number;
  /**
   * Told the state of the reading after each change of it.
   */
  onState?: NoteList;
  /**
   * Replaces the service call of the same name, for instance in a test.
   */
  loadMyConsumption?: typeof loadMyConsumption;
}

/** What the worker declared as used, and whether it has left the site's stock. */
export function MyConsumptionSection({ refreshKey, onState, ...props }: MyConsumptionSectionProps) {
  const { copy } = useMobileCopy();
  const { session } = useWorkerSession();
  const load = props.loadMyConsumption ?? loadMyConsumption;
  // The serialised session is the key of the reading: another worker or a renewed token gives
  // another key, while an equal session in a new object does not.
  const { answer: declarations, state } = useRead(JSON.stringify(session), () => load(session), { again: refreshKey });
  useEffect(() => onState?.('uses', state), [onState, state]);
  // Covers both an unanswered read and an empty list, so no heading stands over nothing.
  if (!declarations?.rows.length) return null;
  return (
    <View style={fieldLayout.group}>
      <SectionLabel title={copy('Ce am folosit')} />
      {declarations.rows.map((row) => (
        <DeclarationCard key={row.declarationId} row={row} />
      ))}
      {declarations.partial && (
        <CopyText style={styles.hint}>Vezi ultimele declarații; cele vechi sunt la birou.</CopyText>
      )}
    </View>
  );
}

/**
 * Quantities are stored in thousandths, hence the division: a quantityMilli of 2000 is shown as 2
 * of its unit. The task and the project are left out of the joined line when absent, without
 * leaving a stray separator.
 */
function DeclarationCard({ row }: { row: MyDeclarationRow }) {
  const { text, hint, tone } = declarationWords(row);
  return (
    <View style={fieldLayout.card}>
      <View style={layout.row}>
        <FontScaleText style={[type.strong, layout.grow]}>{row.materialName}</FontScaleText>
        <FontScaleText style={type.strong}>{amountWords(row.quantityMilli / 1000, row.unit)}</FontScaleText>
      </View>
      <FontScaleText style={type.small}>
        {[row.taskTitle, row.projectName, shortDay(row.occurredAt)].filter(Boolean).join(' · ')}
      </FontScaleText>
      <FontScaleText style={WHERE_STYLES[tone]}>{text}</FontScaleText>
      {hint && <FontScaleText style={styles.hint}>{hint}</FontScaleText>}
    </View>
  );
}
