/*
 * Shows the worker his firm's notice, or what takes its place. The session boundary stands
 * outside, and the content within it loads the notice through useWorkerNotice and picks one of
 * four views: the form to acknowledge, the page for a firm without a notice, an error with a
 * retry, or a spinner. The onAnswer callback is handed to each view in which he can answer.
 */
import { ActivityIndicator, StyleSheet } from 'react-native';
import { Button } from '@/components/Button';
import { Heading } from '@/components/Heading';
import { type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { WorkerHistorySessionBoundary } from '@/components/WorkerHistorySessionBoundary';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS } from '@/theme/ink';
import { NoticeAcknowledgment } from './NoticeAcknowledgment';
import { ContinueWithoutNotice, InsteadOfNotice, NoticeNotPublished } from './NoticeNotPublished';
import { useWorkerNotice } from './useWorkerNotice';

interface FirmNoticeScreenProps {
  /** The worker has begun to send his answer. */
  onAnswer: () => void;
}

/** The firm's own notice on how attendance is recorded: read, answered and signed by the worker. */
export function FirmNoticeScreen({ onAnswer }: FirmNoticeScreenProps) {
  return (
    <WorkerHistorySessionBoundary
      title="Informarea despre pontaj"
      message="Intră în cont pentru a verifica alegerea privind localizarea."
    >
      <FirmNoticeContent onAnswer={onAnswer} />
    </WorkerHistorySessionBoundary>
  );
}

/**
 * A component of its own, so that the loading starts only once the boundary renders its children.
 */
function FirmNoticeContent({ onAnswer }: FirmNoticeScreenProps) {
  const { copy } = useMobileCopy();
  const { answer, errorText, load } = useWorkerNotice('Informarea nu s-a putut deschide.');
  // An answer is looked at before errorText, so an error that comes while one is held does not
  // replace the form and what was typed there.
  if (answer?.notice) {
    const { firmName, notice } = answer;
    // If the notice turns out to have changed, the form calls load to fetch the current one.
    return <NoticeAcknowledgment firmName={firmName} notice={notice} onAnswer={onAnswer} onNoticeChanged={load} />;
  }
  if (answer) return <NoticeNotPublished onAnswer={onAnswer} />;
  // Without an answer the worker is not stuck: next to the retry he can go on with recording by
  // hand, which needs no loaded notice.
  return (
    <InsteadOfNotice>
      {errorText ? (
        <>
          <Heading isCentred text={copy('Informarea despre pontaj')} />
          <FontScaleText accessibilityLiveRegion="polite" style={[type.warning, type.centred]}>
            {copy(errorText)}
          </FontScaleText>
          <Button label={copy('Încearcă din nou')} onPress={load} style={styles.action} />
          <ContinueWithoutNotice
            onAnswer={onAnswer}
            label={copy('Prefer pontaj manual')}
            variant="secondary"
            style={styles.action}
          />
        </>
      ) : (
        <ActivityIndicator color={GN_ACCENTS.lime} size="large" />
      )}
    </InsteadOfNotice>
  );
}

const styles = StyleSheet.create({ action: { alignSelf: 'stretch' } });
