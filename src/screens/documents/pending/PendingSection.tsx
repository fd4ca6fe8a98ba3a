/*
 * Chooses what the tab of unsigned documents shows: progress, a document, a confirmation, a
 * failure, a missing target or an empty list. The branches are ordered, and each relies on the
 * earlier ones having been ruled out. The caller shows a waiting signature elsewhere, so that case
 * does not come up here.
 */
import { router } from 'expo-router';
import { View } from 'react-native';
import { Button } from '@/components/Button';
import { WorkerListEmpty } from '@/components/list/WorkerList';
import { type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { Column, Failure, Progress } from '../pieces';
import { DocumentView } from './DocumentView';
import type { PendingDocuments } from './usePendingDocuments';
import type { Signing } from './useSigning';

interface PendingSectionProps {
  documents: PendingDocuments;
  signing: Signing;
  onShowSigned: () => void;
}

export function PendingSection({ documents, signing, onShowSigned }: PendingSectionProps) {
  const { copy } = useMobileCopy();
  const { state, selected, confirmed, loadError, hasTarget, load } = documents;

  // A running reload also counts as loading, because the hook hides its old answer and error while
  // busy.
  if (state === 'loading') {
    return (
      <Column>
        <Progress />
        <FontScaleText style={[type.muted, type.centred]}>{copy('Verificăm documentele active…')}</FontScaleText>
      </Column>
    );
  }
  // Stands before the confirmation, so a further document to sign is not hidden by the success of
  // the last one.
  if (selected) return <DocumentView intent={selected} documents={documents} signing={signing} />;
  if (confirmed) {
    return (
      <Column>
        <View accessibilityRole="alert">
          <WorkerListEmpty
            icon="checkmark-circle-outline"
            title={copy('Documentul {{number}} a fost confirmat de server.', { number: confirmed.formNumber })}
            body={copy('Copia și semnătura ta sunt păstrate în documentele semnate. Nu trebuie să semnezi din nou.')}
          />
        </View>
        <Button label={copy('Vezi documentele semnate')} onPress={onShowSigned} />
        {/* Without it a list that could not be loaded would look like nothing more to sign. */}
        {!!loadError && <Failure text={loadError} onRetry={load} />}
      </Column>
    );
  }
  // Must precede the target check: after a failed read nobody knows whether the requested document
  // was withdrawn.
  if (loadError) {
    return (
      <Column>
        <WorkerListEmpty
          icon="cloud-offline-outline"
          title={copy('Documentele nu sunt disponibile')}
          body={copy(loadError)}
        />
        <Button variant="secondary" label={copy('Încearcă din nou')} onPress={load} />
      </Column>
    );
  }
  // The list was read and the named document is not in it. The button replaces the route with one
  // without ids, which lifts the target and lets the first document be selected.
  if (hasTarget) {
    return (
      <Column>
        <WorkerListEmpty
          icon="document-outline"
          title={copy('Documentul cerut nu mai este disponibil pentru semnare')}
          body={copy('Poate fi deja confirmat, expirat sau retras. Nu am deschis alt document în locul lui.')}
        />
        <Button label={copy('Vezi toate documentele')} onPress={() => router.replace('/documente-teren')} />
      </Column>
    );
  }
  // Reached only when the list was read, is empty and no particular document was asked for.
  return (
    <Column>
      <WorkerListEmpty
        icon="document-text-outline"
        title={copy('Nimic de semnat acum')}
        body={copy('Documentele trimise de responsabil pentru confirmare vor apărea aici.')}
      />
    </Column>
  );
}
