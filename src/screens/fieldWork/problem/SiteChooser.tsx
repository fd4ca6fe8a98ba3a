/*
 * Lets the worker pick the site of the report and explains why none can be picked. The picker and
 * the `SiteOffer` beneath it read the same `sites` value, and the choice itself is stored by the
 * form through `chooseSite`.
 */
import { View } from 'react-native';
import { ChoiceFromList } from '@/components/fieldWork/ChoiceFromList';
import { FieldLabel, fieldLayout } from '@/components/fieldWork/pieces';
import { PARTIAL_SITES, SiteOffer } from '@/components/fieldWork/SiteOffer';
import { openScreen } from '@/components/openScreen';
import { useMobileCopy } from '@/i18n';
import type { ProblemForm } from './useProblemForm';

/**
 * Keyed by the state of the site list. `ready` has a text too, because a loaded list may no longer
 * contain the site the form still holds.
 */
const WHY_NONE = {
  ready: 'Locația aleasă nu mai este disponibilă. Alege o locație din listă înainte de a trimite.',
  offline:
    'Fără internet. Lista locațiilor nu este încă verificată. Reconectează telefonul; textul introdus rămâne în formular.',
  empty: 'Nu există încă un șantier atribuit. Raportul nu poate fi legat în siguranță.',
  session_required: 'Accesul contului trebuie verificat. Intră din nou în cont înainte de a salva raportul.',
  error:
    'Nu am putut verifica locațiile pentru raport. Verifică internetul și redeschide raportul dacă eroarea continuă.',
  unverified: 'Repartizarea pentru raport nu este confirmată. Cere responsabilului să verifice accesul la locație.',
};

export function SiteChooser({ form }: { form: ProblemForm }) {
  const { copy } = useMobileCopy();
  const { sites, siteId, isLocked, chooseSite } = form;
  // The picker opens only for a `ready` list, and an unnamed site falls back to a generic word so
  // its option is not blank. `isChosen` looks for `siteId` among the current projects instead of
  // testing that it is set: with `siteId` `p9` and projects `p1` and `p2` it is false.
  return (
    <View style={fieldLayout.group}>
      <FieldLabel text={copy('Șantier')} />
      <ChoiceFromList
        chosen={siteId}
        icon="location-outline"
        isDisabled={isLocked || sites.kind !== 'ready'}
        label={copy('Alege locația')}
        note={sites.partial && PARTIAL_SITES}
        onChoose={chooseSite}
        options={sites.projects.map(({ id, name }) => ({ value: id, text: name || copy('Șantier') }))}
        rowIcon={null}
      />
      <SiteOffer
        isChosen={sites.projects.some(({ id }) => id === siteId)}
        onViewProjects={() => openScreen('/(tabs)/projects')}
        sites={sites}
        whyNone={WHY_NONE}
      />
    </View>
  );
}
