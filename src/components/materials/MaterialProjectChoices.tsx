import { ActivityIndicator, View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import type { AssignedProjectsState } from '@/services/fieldWork/assignedProjects';
import { INK_SURFACES } from '@/theme/ink';
import { Button } from '../Button';
import { ChoiceFromList } from '../fieldWork/ChoiceFromList';
import { MOST_CHIPS } from '../fieldWork/pieces';
import { layout, type } from '../pageStyles';
import { FontScaleText } from '../text';
import { MaterialChip } from './MaterialChip';
import { materialSheetStyles as styles } from './materialSheetStyles';

const WHY_NONE: Record<Exclude<AssignedProjectsState['kind'], 'ready'>, string> = {
  loading: 'Se verifică locațiile repartizate…',
  offline:
    'Fără internet. Nu avem încă lista verificată a locațiilor tale. Reconectează telefonul; formularul rămâne aici.',
  empty: 'Nu ai locații planificate sau în execuție repartizate. Cere responsabilului să verifice repartizarea.',
  session_required:
    'Accesul contului trebuie verificat. Intră din nou în cont înainte de a trimite; formularul salvat rămâne pe telefon.',
  error:
    'Nu am putut verifica locațiile. Verifică internetul și redeschide Materiale; formularul salvat rămâne pe telefon.',
  unverified: 'Repartizarea pentru materiale nu este confirmată. Cere responsabilului să verifice accesul la locație.',
};

interface MaterialProjectChoicesProps {
  state: AssignedProjectsState;
  selectedId: string | null;
  onSelect(id: string): void;
  onViewProjects(): void;
}

export function MaterialProjectChoices({ state, selectedId, onSelect, onViewProjects }: MaterialProjectChoicesProps) {
  const { copy } = useMobileCopy();
  const { kind, projects, partial, offline } = state;
  const isReady = kind === 'ready';
  return (
    <View style={styles.group}>
      {!isReady && (
        <View accessibilityLiveRegion="polite" style={layout.row}>
          {kind === 'loading' && <ActivityIndicator color={INK_SURFACES.textMuted} />}
          <FontScaleText style={[type.muted, layout.grow]}>{copy(WHY_NONE[kind])}</FontScaleText>
        </View>
      )}
      {isReady && offline && (
        <FontScaleText accessibilityLiveRegion="polite" style={styles.hint}>
          {copy('Locații din ultima verificare. Serverul verifică din nou repartizarea când revine internetul.')}
        </FontScaleText>
      )}
      {partial && (
        <FontScaleText style={styles.hint}>
          {copy(
            'Lista locațiilor este parțială. Dacă lipsește locația ta, cere responsabilului să verifice repartizarea.',
          )}
        </FontScaleText>
      )}
      {isReady && projects.length > MOST_CHIPS && (
        <ChoiceFromList
          chosen={selectedId}
          label={copy('Alege locația')}
          onChoose={onSelect}
          options={projects.map(({ id, name }) => ({ value: id, text: name }))}
        />
      )}
      {isReady && projects.length <= MOST_CHIPS && (
        <View style={styles.chips}>
          {projects.map(({ id, name }) => (
            <MaterialChip
              key={id}
              text={name}
              accessibilityLabel={copy('Loc de muncă {{name}}', { name })}
              isSelected={id === selectedId}
              onPress={() => onSelect(id)}
            />
          ))}
        </View>
      )}
      {kind !== 'loading' && (!isReady || partial) && (
        <Button variant="outline" label={copy('Vezi locațiile mele')} onPress={onViewProjects} />
      )}
    </View>
  );
}
