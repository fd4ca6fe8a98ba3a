/*
 * Renders the readable part of a document: description, data rows, notes and the confirmations it
 * asks for. The rows come from the document's data and the field definitions of its preview, and
 * empty parts are left out.
 */
import { memo } from 'react';
import { StyleSheet, View } from 'react-native';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { DocumentPreview } from '@/services/mobileAgent/bridge';
import type { PlainRecord } from '@/utils/plainData';
import { documentDataRows } from './documentRules';

/**
 * The memo compares these props by identity, so a caller has to pass the same `preview` and `data`
 * objects again for a redraw to be skipped.
 */
interface DocumentBodyProps {
  preview: DocumentPreview;
  data: PlainRecord;
  notes: string | null;
}

const Paragraph = ({ text }: { text: string }) => (
  <FontScaleText selectable style={type.body}>
    {text}
  </FontScaleText>
);

/** Not drawn again for each point of the signature below it. */
export const DocumentBody = memo(function DocumentBody({ preview, data, notes }: DocumentBodyProps) {
  const { copy } = useMobileCopy();
  const { description, fields, requiresSignatures } = preview;
  // A label written by the document's author is shown as it is, and only the others are
  // translated. The same goes for values: only the word for a yes or no answer is translated,
  // never what somebody entered.
  return (
    <>
      {!!description && <Paragraph text={description} />}
      {documentDataRows(data, fields).map(({ key, label, authoredLabel, booleanValue, value }) => (
        <View key={key}>
          <FontScaleText style={type.small}>{authoredLabel ? label : copy(label)}</FontScaleText>
          <Paragraph text={booleanValue === undefined ? value : copy(value)} />
        </View>
      ))}
      {!!notes && <Paragraph text={notes} />}
      {requiresSignatures.length > 0 && (
        <View style={[layout.card, styles.signers]}>
          <FontScaleText style={type.kicker}>{copy('Confirmări cerute')}</FontScaleText>
          {requiresSignatures.map(({ role, label, required }) => (
            <FontScaleText key={`${role} ${label}`} style={type.body}>
              {required ? label : `${label} · ${copy('Opțional')}`}
            </FontScaleText>
          ))}
        </View>
      )}
    </>
  );
});

const styles = StyleSheet.create({ signers: { gap: 4 } });
