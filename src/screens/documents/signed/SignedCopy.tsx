/*
 * Shows one signed document for reading: its card, the PDF export, the body, the original PDF if
 * there is one, the signature and the receipt number. The document and the offline flag are handed
 * in by the caller. The flag adds a notice and also goes to the PDF reader, which then has to take
 * the file from the phone.
 */
import { View } from 'react-native';
import { SavedSignature } from '@/components/FingerSignaturePad';
import { IconLine } from '@/components/fieldWork/pieces';
import { Heading } from '@/components/Heading';
import { type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { WorkerSignedDocumentCopy } from '@/services/mobileAgent/bridge';
import { readSignaturePaths } from '@/utils/fingerSignature';
import { DocumentBody } from '../DocumentBody';
import { formatMoment } from '../documentRules';
import { DocumentCard } from '../pieces';
import { WorkerPdfReader } from '../reader/WorkerPdfReader';
import { SignedPdfExport } from './SignedPdfExport';

export function SignedCopy({ document, isOffline }: { document: WorkerSignedDocumentCopy; isOffline: boolean }) {
  const { copy, locale } = useMobileCopy();
  const { preview, signedAt, signatureMethod, signatureData } = document;
  // Data that yields no paths counts as not drawn even if the method is 'drawn', so SavedSignature
  // only gets data with at least one path. Otherwise the sentence about the server takes its
  // place.
  const isDrawn = signatureMethod === 'drawn' && readSignaturePaths(signatureData).length > 0;
  // WorkerPdfReader gets no onReviewed here, so paging through reports nothing, and the request to
  // see all pages before confirming stays away.
  return (
    <>
      <DocumentCard
        document={document}
        moment={copy('Confirmat la {{date}}', { date: formatMoment(signedAt, locale) })}
      />
      {isOffline && (
        <IconLine
          accessibilityLiveRegion="polite"
          icon="cloud-offline-outline"
          text={copy('Copie salvată pe telefon. Istoricul complet este disponibil cu internet.')}
        />
      )}
      <SignedPdfExport document={document} />
      <DocumentBody preview={preview} data={document.data} notes={document.notes} />
      {document.content?.kind === 'pdf' && <WorkerPdfReader document={document} offline={isOffline} />}
      <Heading text={copy('Semnătura ta')} />
      {isDrawn ? (
        <SavedSignature svg={signatureData} />
      ) : (
        <FontScaleText style={type.body}>{copy('Confirmarea ta este păstrată pe server.')}</FontScaleText>
      )}
      <IconLine icon="lock-closed-outline" text={copy('Copie doar pentru citire. Nu trebuie să semnezi din nou.')} />
      <View>
        <FontScaleText style={type.small}>{copy('Numărul confirmării')}</FontScaleText>
        <FontScaleText selectable style={type.body}>
          {document.receiptId}
        </FontScaleText>
      </View>
      <FontScaleText style={type.small}>
        {copy('Versiunea {{version}} · verificată', { version: preview.version })}
      </FontScaleText>
    </>
  );
}
