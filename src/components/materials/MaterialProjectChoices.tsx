/*
 * Lets a worker choose the site for a material form. The component supplies the materials wording
 * and the list of sites, and SiteOffer draws them together with the way to all sites. A choice
 * goes out through onSelect and returns as selectedId.
 */
import { useMobileCopy } from '@/i18n';
import type { AssignedProjectsState } from '@/services/fieldWork/assignedProjects';
import { Choices } from '../fieldWork/pieces';
import { SiteOffer } from '../fieldWork/SiteOffer';

/**
 * One reason for each kind of state named here, passed on untranslated.
 */
const WHY_NONE = {
  ready: 'Locația salvată nu mai este disponibilă. Alege o locație repartizată înainte de a trimite.',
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

/**
 * The list depends on there being sites, not on the kind of the state, so sites that came with
 * another kind than "ready" can still be chosen. Without sites there are no children, and without
 * an id isChosen is false.
 */
export function MaterialProjectChoices({ state, selectedId, onSelect, onViewProjects }: MaterialProjectChoicesProps) {
  const { copy } = useMobileCopy();
  return (
    <SiteOffer sites={state} isChosen={!!selectedId} whyNone={WHY_NONE} onViewProjects={onViewProjects}>
      {state.projects.length > 0 && (
        <Choices
          chosen={selectedId}
          onChoose={onSelect}
          options={state.projects.map(({ id, name }) => ({
            value: id,
            text: name,
            accessibilityLabel: copy('Loc de muncă {{name}}', { name }),
          }))}
        />
      )}
    </SiteOffer>
  );
}
