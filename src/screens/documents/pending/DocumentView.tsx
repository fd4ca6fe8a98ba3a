/*
 * Shows one document to be signed, with tabs when there are several, and leads the worker from
 * reading to signing. The body comes first, then the PDF reader if there is one, and the signature
 * section appears only once the signing state counts the document as reviewed. What was drawn,
 * ticked and reviewed lives in that shared signing state; the only state kept here is whether a
 * finger is drawing. A document without a preview gets a failure with a retry in place of these
 * steps.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { ChoiceRow } from '@/components/ChoiceRow';
import { FingerSignaturePad } from '@/components/FingerSignaturePad';
import { IconLine, MessageBanner } from '@/components/fieldWork/pieces';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { WorkerDocumentSignIntent } from '@/services/mobileAgent/bridge';
import { TONES } from '@/theme/ink';
import { DocumentBody } from '../DocumentBody';
import { evidenceLabel, formatMoment } from '../documentRules';
import { INCOMPLETE_DOCUMENT } from '../failureWording';
import { Column, DocumentCard, Failure, Tab } from '../pieces';
import { WorkerPdfReader } from '../reader/WorkerPdfReader';
import type { PendingDocuments } from './usePendingDocuments';
import type { Signing } from './useSigning';

interface DocumentViewProps {
  intent: WorkerDocumentSignIntent;
  documents: PendingDocuments;
  signing: Signing;
}

export function DocumentView({ intent, documents, signing }: DocumentViewProps) {
  const { copy, locale } = useMobileCopy();
  // Counts only together with isReviewed, because the pad exists only then. A pad removed in
  // mid-stroke might never report the end, and the column would stay held.
  const [isDrawing, setDrawing] = useState(false);
  const { intents, evidence, isOffline } = documents;
  const { preview } = intent;
  const isPdf = intent.content?.kind === 'pdf';
  // Strokes, error and tick are dropped with each press, even on the tab that is already open. A
  // finished PDF review is kept in that case, since starting over does not touch it.
  const choose = (signIntentId: string) => {
    documents.select(signIntentId);
    signing.startOver();
  };

  // The reader's key joins intent id and content hash, so another document or a new version mounts
  // a fresh reader instead of carrying pages over. The evidence line informs only: neither a
  // missing nor a simulated position blocks the button.
  return (
    <Column isHeld={isDrawing && signing.isReviewed}>
      {intents.length > 1 && (
        <View accessibilityRole="tablist" style={styles.tabs}>
          {intents.map(({ signIntentId: id, formNumber }) => (
            <Tab key={id} label={formNumber} isSelected={id === intent.signIntentId} onPress={() => choose(id)} />
          ))}
        </View>
      )}
      <DocumentCard
        document={intent}
        moment={`${copy('Valabil pentru semnare până la')} ${formatMoment(intent.expiresAt, locale)}`}
      />
      {preview ? (
        <>
          <DocumentBody preview={preview} data={intent.data} notes={intent.notes} />
          {isPdf && (
            <WorkerPdfReader
              key={signing.identity}
              document={intent}
              offline={isOffline}
              onReviewed={signing.noteReview}
            />
          )}
          {signing.isReviewed && <VersionBox version={preview.version} isPdf={isPdf} />}
          <IconLine
            icon="location-outline"
            color={evidence?.locationState === 'mocked' ? TONES.red.base : undefined}
            text={evidenceLabel(evidence)}
          />
          {signing.isReviewed && <SignatureSection signing={signing} onDrawingChange={setDrawing} />}
        </>
      ) : (
        <Failure text={INCOMPLETE_DOCUMENT} onRetry={documents.load} />
      )}
    </Column>
  );
}

/**
 * Rendered only after the review. A document without a PDF counts as reviewed from the start, so
 * there the box appears at once, with the text that speaks of no PDF.
 */
function VersionBox({ version, isPdf }: { version: number; isPdf: boolean }) {
  const { copy } = useMobileCopy();
  return (
    <View style={layout.card}>
      <FontScaleText style={type.strong}>{copy('Versiunea {{version}} · verificată', { version })}</FontScaleText>
      <FontScaleText style={type.small}>
        {copy(
          isPdf
            ? 'PDF-ul original și textul de mai sus sunt păstrate împreună cu semnătura ta.'
            : 'Textul de mai sus este cel păstrat împreună cu semnătura ta.',
        )}
      </FontScaleText>
    </View>
  );
}

/**
 * Holds no state of its own. The pad, the checkbox and the button work on the shared signing
 * state, so removing this section, for example during a reload, does not by itself erase the
 * strokes.
 */
function SignatureSection(props: { signing: Signing; onDrawingChange: (isDrawing: boolean) => void }) {
  const { copy } = useMobileCopy();
  // maySign already combines preview, review, tick, a real line and no work under way, so the
  // button needs no further checks.
  const { strokes, draw, clear, isTicked, toggleTick, error, isBusy, maySign, sign } = props.signing;
  return (
    <>
      <FingerSignaturePad
        strokes={strokes}
        onDraw={draw}
        onClear={clear}
        onDrawingChange={props.onDrawingChange}
        testID="document-signature"
      />
      <ChoiceRow
        kind="checkbox"
        label={copy(
          'Am citit această versiune și o confirm în cadrul firmei. Înțeleg că aceasta nu este o semnătură electronică calificată.',
        )}
        isChosen={isTicked}
        onPress={toggleTick}
      />
      {!!error && <MessageBanner message={{ kind: 'error', text: error }} />}
      <Button size="lg" label={copy('Confirmă documentul')} isBusy={isBusy} isDisabled={!maySign} onPress={sign} />
    </>
  );
}

const styles = StyleSheet.create({ tabs: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 } });
