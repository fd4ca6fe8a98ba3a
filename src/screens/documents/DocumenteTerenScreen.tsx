import { useLocalSearchParams } from 'expo-router';
import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Icon } from '@/components/Icon';
import { layout } from '@/components/pageStyles';
import { ScreenHeader } from '@/components/ScreenHeader';
import { WorkerHistorySessionBoundary } from '@/components/WorkerHistorySessionBoundary';
import { useReadOnSight } from '@/hooks/useReadOnSight';
import { useMobileCopy } from '@/i18n';
import { INK_SURFACES } from '@/theme/ink';
import { oneParam } from '../routeParams';
import { PendingSection } from './pending/PendingSection';
import { usePendingDocuments } from './pending/usePendingDocuments';
import { useSigning } from './pending/useSigning';
import { WaitingView } from './pending/WaitingView';
import { AlertLine, Tab } from './pieces';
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
  const { top } = useSafeAreaInsets();
  const params = useLocalSearchParams();
  const documents = usePendingDocuments(oneParam(params.signIntentId), oneParam(params.submissionId));
  const signing = useSigning(documents);
  const [showsSigned, setShowsSigned] = useState(false);
  const [signedGeneration, setSignedGeneration] = useState(0);
  const { waiting, confirmed, selected } = documents;
  const inFront = waiting?.payload.intent ?? (showsSigned ? undefined : selected);
  useReadOnSight([inFront?.signIntentId]);

  const mainArea = () => {
    if (waiting) return <WaitingView intent={waiting.payload.intent} signing={signing} />;
    if (showsSigned) return <SignedDocuments key={signedGeneration} />;
    return <PendingSection documents={documents} signing={signing} onShowSigned={() => setShowsSigned(true)} />;
  };

  return (
    <View style={[layout.page, { paddingTop: top }]}>
      <ScreenHeader title={copy(TITLE)}>
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={copy('Reîncarcă')}
          onPress={() => (showsSigned ? setSignedGeneration(signedGeneration + 1) : void documents.load())}
          style={({ pressed }) => [layout.target, styles.reload, pressed && layout.pressed]}
        >
          <Icon name="refresh" size={22} color={INK_SURFACES.text} />
        </Pressable>
      </ScreenHeader>
      <View style={styles.top}>
        {!waiting && (
          <View accessibilityRole="tablist" style={layout.row}>
            <Tab label={copy('De semnat')} isSelected={!showsSigned} onPress={() => setShowsSigned(false)} />
            <Tab label={copy('Semnate')} isSelected={showsSigned} onPress={() => setShowsSigned(true)} />
          </View>
        )}
        {confirmed && (selected || showsSigned) && (
          <AlertLine
            tone="green"
            text={copy('Documentul {{number}} a fost confirmat de server.', { number: confirmed.formNumber })}
          />
        )}
        {!!signing.error && !waiting && <AlertLine text={copy(signing.error)} />}
      </View>
      {mainArea()}
    </View>
  );
}

const styles = StyleSheet.create({
  reload: { width: 48, alignItems: 'center' },
  top: { gap: 8, paddingHorizontal: 16, paddingBottom: 8 },
});
