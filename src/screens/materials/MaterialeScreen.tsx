/*
 * Puts together the worker's materials page for whoever is signed in. The outer component chooses
 * between the page and a sign-in notice; the inner one takes its state from useMaterialsScreen and
 * builds two blocks, above and below, which it hands to ApproveRequestsSection, because that
 * section owns the list in which the page scrolls. The sections report their read state through
 * noteList and read again when their refresh key changes. The three sheets lie outside the list
 * and are driven by the same screen state.
 */
import { router } from 'expo-router';
import { useState } from 'react';
import { ActivityIndicator, RefreshControl, View } from 'react-native';
import { Button } from '@/components/Button';
import { OutboxStopped } from '@/components/fieldWork/OutboxStopped';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { materialSheetStyles as styles } from '@/components/materials/materialSheetStyles';
import { RequestCard } from '@/components/materials/RequestCard';
import { Page, PageFrame } from '@/components/Page';
import { type } from '@/components/pageStyles';
import { SectionLabel } from '@/components/SectionLabel';
import { CopyText } from '@/components/text';
import { retryThen } from '@/hooks/fieldWork/useFieldStoreRead';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useMobileCopy } from '@/i18n';
import { describeQueuedWork } from '@/services/materials/queuedWork';
import { useAuthStore } from '@/store/authStore';
import { workerPrivateSessionKey } from '@/store/signedIn';
import { GN_ACCENTS } from '@/theme/ink';
import { ApproveRequestsSection } from './approvals/ApproveRequestsSection';
import { SiteDeliveriesSection } from './deliveries/SiteDeliveriesSection';
import { MaterialUseSheet } from './forms/MaterialUseSheet';
import { RequestSheet } from './forms/RequestSheet';
import { HistoryError } from './history/HistoryError';
import { WorkerMaterialHistory } from './history/WorkerMaterialHistory';
import { MyConsumptionSection } from './mine/MyConsumptionSection';
import { MyRequestsSection } from './mine/MyRequestsSection';
import { ReceiptSheet } from './receipt/ReceiptSheet';
import { useMaterialsScreen } from './useMaterialsScreen';

/** All that a worker does about material. Another sign-in gets another screen, and nothing of this one. */
export function MaterialeScreen() {
  // The session key doubles as the React key: when it changes, React unmounts Materials and mounts
  // a new one, so half-filled forms, open sheets and the received marker of one session cannot
  // reach the next. Without key={key} the same instance would live on with the state of the worker
  // before.
  const key = useAuthStore(workerPrivateSessionKey);
  return key ? <Materials key={key} /> : <SessionNeeded />;
}

/**
 * Stands in for the page while there is no session key, which covers two cases: the store is still
 * loading, and then only a spinner shows, or it has finished without a session, and then the
 * worker is asked to sign in.
 */
function SessionNeeded() {
  const { copy } = useMobileCopy();
  // Read apart from the key, since a missing key alone does not tell whether the check is still
  // running. Without it the login button would flash up during an ordinary start.
  const isLoading = useAuthStore((state) => state.isLoading);
  return (
    <Page title={copy('Materiale')}>
      {isLoading ? (
        <ActivityIndicator accessibilityLabel={copy('Se verifică…')} color={GN_ACCENTS.lime} size="large" />
      ) : (
        <View style={styles.form}>
          <CopyText style={type.body}>
            Accesul contului trebuie verificat. Intră din nou în cont înainte de a trimite; formularul salvat rămâne pe
            telefon.
          </CopyText>
          <Button label={copy('Autentificare')} onPress={() => router.replace('/(auth)/login')} />
        </View>
      )}
    </Page>
  );
}

function Materials() {
  const { copy } = useMobileCopy();
  const isFocused = useIsScreenFocused();
  const screen = useMaterialsScreen();
  const { queued, receipt, refreshes, refreshLists, requests, noteList } = screen;
  // Carries no data, only identity: each receipt sets a new {}, and the list scrolls when it sees
  // another object. A boolean would bring the answer into view for the first receipt and stay
  // true, unnoticed, for the second. It starts as null, so that opening the page scrolls nowhere.
  const [received, setReceived] = useState<object | null>(null);
  // Taken once per drawing, because both the spread and the visible prop of a sheet need the same
  // answer.
  const [requestProps, usageProps] = [screen.formProps('request'), screen.formProps('use')];
  const above = (
    <>
      <View style={fieldLayout.group}>
        <Button
          icon="add"
          size="lg"
          label={copy('Cerere nouă')}
          accessibilityLabel={copy('Cerere nouă de materiale')}
          onPress={screen.openRequest}
        />
        <Button
          icon="hammer-outline"
          variant="secondary"
          label={copy('Am folosit material')}
          onPress={screen.openUse}
        />
      </View>
      {queued.state === 'ready' && (
        <View style={fieldLayout.group}>
          <SectionLabel title={copy('Pe telefon')} />
          <OutboxStopped
            actions={queued.answer?.map(describeQueuedWork)}
            icon="cube-outline"
            isBrief
            onRetry={retryThen(queued.refresh)}
          />
        </View>
      )}
      {screen.isCutOff && (
        <CopyText accessibilityLiveRegion="polite" style={type.muted}>
          Fără internet. Cererile și livrările apar când revine conexiunea.
        </CopyText>
      )}
      {screen.isListMissing && <HistoryError error={null} onRetry={refreshLists} />}
    </>
  );
  // Goes into the footer of the list. The requests state decides who shows the worker's own
  // requests: 'ready' sets includeMine for the deliveries, 'error' mounts WorkerMaterialHistory
  // instead, and in any other state neither happens. Confirming a request, from the deliveries or
  // from the history, goes through the same receipt.openReceipt, so one ReceiptSheet serves both.
  const below = (
    <>
      <SiteDeliveriesSection
        refreshKey={refreshes}
        onState={noteList}
        includeMine={requests === 'ready'}
        onReceived={() => {
          // Asks for the lists again first, as the goods just received change what is still to
          // come.
          refreshLists();
          // A new object for each receipt, which makes the list jump to the top of this block.
          setReceived({});
        }}
        onConfirmRequest={receipt.openReceipt}
        counted={receipt.counted}
      />
      <MyRequestsSection refreshKey={screen.ownListsKey} onState={noteList} />
      {requests === 'error' && (
        <WorkerMaterialHistory
          hasLocalRequests={queued.state !== 'empty'}
          confirmingId={receipt.confirmingId}
          onConfirm={receipt.openReceipt}
          renderRequest={(row, details) => <RequestCard request={row}>{details}</RequestCard>}
        />
      )}
      <MyConsumptionSection refreshKey={screen.ownListsKey} onState={noteList} />
    </>
  );
  // A receipt error stands in the page frame only while no request is open in the receipt form.
  // Each sheet needs the focus of the screen besides its own isOpen: a worker who goes to another
  // screen does not take the sheet along, and as isOpen is left alone by this, the sheet is there
  // again when he returns.
  return (
    <>
      <PageFrame
        title={copy('Materiale')}
        message={receipt.error && !receipt.request ? { kind: 'error', text: receipt.error } : null}
      >
        <ApproveRequestsSection
          above={above}
          answeredBelow={received}
          below={below}
          onState={noteList}
          refreshControl={
            <RefreshControl refreshing={screen.isRefreshing} onRefresh={screen.refresh} tintColor={GN_ACCENTS.steel} />
          }
          refreshKey={refreshes}
        />
      </PageFrame>
      <RequestSheet {...requestProps} visible={isFocused && requestProps.isOpen} onClose={screen.closeSheet} />
      <MaterialUseSheet {...usageProps} visible={isFocused && usageProps.isOpen} onClose={screen.closeSheet} />
      <ReceiptSheet form={receipt} isShown={isFocused} />
    </>
  );
}
