/*
 * Shows a worker's documents behind a session boundary, split into those to sign and those already
 * signed. The pending documents feed the signing state, and both are handed to whichever view is
 * in front. A signature that still waits for the server takes the whole main area and hides the
 * tabs, whichever tab was chosen before. Signed documents are opened, closed and reloaded through
 * state held here.
 */
import { useLocalSearchParams } from 'expo-router';
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { MessageBanner } from '@/components/fieldWork/pieces';
import { IconControl } from '@/components/IconControl';
import { PageFrame } from '@/components/Page';
import { layout } from '@/components/pageStyles';
import { WorkerHistorySessionBoundary } from '@/components/WorkerHistorySessionBoundary';
import { useReadOnSight } from '@/hooks/useReadOnSight';
import { useStateOf } from '@/hooks/useStateOf';
import { useMobileCopy } from '@/i18n';
import { oneParam } from '../routeParams';
import { PendingSection } from './pending/PendingSection';
import { usePendingDocuments } from './pending/usePendingDocuments';
import { useSigning } from './pending/useSigning';
import { WaitingView } from './pending/WaitingView';
import { Tab } from './pieces';
import { SignedDocuments } from './signed/SignedDocuments';

const TITLE = 'Documentele mele';

export function DocumenteTerenScreen() {
  return (
    <WorkerHistorySessionBoundary
      title={TITLE}
      message="Intră în cont pentru a vedea documentele tale. Confirmările salvate pe telefon rămân păstrate."
    >
      <WorkerDocuments />
    </WorkerHistorySessionBoundary>
  );
}

function WorkerDocuments() {
  const { copy } = useMobileCopy();
  const params = useLocalSearchParams();
  const documents = usePendingDocuments(oneParam(params.signIntentId), oneParam(params.submissionId));
  // Held above the tabs, so strokes and tick are not lost when the worker looks at the signed
  // documents and comes back.
  const signing = useSigning(documents);
  const [showsSigned, setShowsSigned] = useState(false);
  const [signedGeneration, setSignedGeneration] = useState(0);
  const { waiting, confirmed, selected } = documents;
  // The open signed document is held under this key. Changing tab or reloading the signed list
  // changes it, for example from [true,0] to [true,1], and so closes what was open.
  const list = JSON.stringify([!waiting && showsSigned, signedGeneration]);
  const [openSignedId, openSigned] = useStateOf<string | null>(list, null);
  // Follows the same order as the main area: the waiting document, then none while signed ones are
  // shown, then the selected one. Otherwise a document that is not on screen would be passed on as
  // seen.
  const inFront = waiting?.payload.intent ?? (showsSigned ? undefined : selected);
  useReadOnSight([inFront?.signIntentId]);

  const mainArea = () => {
    if (waiting) return <WaitingView intent={waiting.payload.intent} signing={signing} />;
    // A new generation as key remounts the signed list, which is how the refresh button reloads
    // it.
    if (showsSigned) return <SignedDocuments key={signedGeneration} openId={openSignedId} onOpen={openSigned} />;
    return <PendingSection documents={documents} signing={signing} onShowSigned={() => setShowsSigned(true)} />;
  };

  // The confirmation banner needs a selected document or the signed tab, because the pending
  // section shows its own confirmation when nothing is left to sign. The error banner stays away
  // while a signature waits, since that view shows the error itself.
  return (
    <PageFrame
      title={copy(TITLE)}
      onBack={openSignedId === null ? undefined : () => openSigned(null)}
      action={
        <IconControl
          icon="refresh"
          accessibilityLabel={copy('Reîncarcă')}
          onPress={() => (showsSigned ? setSignedGeneration(signedGeneration + 1) : void documents.load())}
        />
      }
    >
      <View style={styles.top}>
        {!waiting && (
          <View accessibilityRole="tablist" style={layout.row}>
            <Tab label={copy('De semnat')} isSelected={!showsSigned} onPress={() => setShowsSigned(false)} />
            <Tab label={copy('Semnate')} isSelected={showsSigned} onPress={() => setShowsSigned(true)} />
          </View>
        )}
        {confirmed && (selected || showsSigned) && (
          <MessageBanner
            message={{
              kind: 'success',
              text: 'Documentul {{number}} a fost confirmat de server.',
              params: { number: confirmed.formNumber },
            }}
          />
        )}
        {!!signing.error && !waiting && <MessageBanner message={{ kind: 'error', text: signing.error }} />}
      </View>
      {mainArea()}
    </PageFrame>
  );
}

const styles = StyleSheet.create({
  top: { gap: 8, paddingHorizontal: 16, paddingBottom: 8 },
});
