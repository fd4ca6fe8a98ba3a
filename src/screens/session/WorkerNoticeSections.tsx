/*
 * Draws a notice as its title and then its sections, each with paragraphs, rows and bullets in
 * that order. The texts are drawn as the document holds them, without passing through copy. Each
 * list inside a section goes through withKeys, which turns a missing one into an empty one, so a
 * section needs only the parts it has.
 */
import { StyleSheet, View } from 'react-native';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import type { WorkerNoticeDocument, WorkerNoticeSection } from '@/services/workerSession/workerNoticeClient';
import { INK_SURFACES } from '@/theme/ink';

/** The firm's own words: shown as they were published, in whatever language the application speaks. */
export function WorkerNoticeSections({ document }: { document: WorkerNoticeDocument }) {
  // Sections are keyed by their own id, which therefore has to be unique within a document.
  return (
    <View style={styles.notice} testID="worker-notice-sections">
      <FontScaleText accessibilityRole="header" style={[type.heading, styles.title]}>
        {document.title}
      </FontScaleText>
      {document.sections.map((section) => (
        <Section key={section.id} {...section} />
      ))}
    </View>
  );
}

// Paragraphs, rows and entries may repeat, and never move.
const withKeys = <Item,>(items: readonly Item[] = []) => items.map((item, place) => [`${place}`, item] as const);

/**
 * The first cell of a row becomes its heading: ['A', 'B', 'C'] shows 'A' in strong type above 'B'
 * and 'C', and a row of one cell is a heading alone. The row is marked accessible so that a screen
 * reader takes it as one element.
 */
function Section({ title, paragraphs, rows, bullets }: WorkerNoticeSection) {
  return (
    <View style={styles.section}>
      <FontScaleText accessibilityRole="header" style={type.strong}>
        {title}
      </FontScaleText>
      {withKeys(paragraphs).map(([key, text]) => (
        <FontScaleText key={key} style={type.body}>
          {text}
        </FontScaleText>
      ))}
      {withKeys(rows).map(([rowKey, [head, ...cells]]) => (
        <View key={rowKey} accessible style={[layout.card, styles.row]}>
          <FontScaleText style={type.strong}>{head}</FontScaleText>
          {withKeys(cells).map(([key, text]) => (
            <FontScaleText key={key} style={type.body}>
              {text}
            </FontScaleText>
          ))}
        </View>
      ))}
      {withKeys(bullets).map(([key, text]) => (
        <FontScaleText key={key} style={type.body}>
          {`•  ${text}`}
        </FontScaleText>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  notice: { gap: 22 },
  title: { fontSize: 20, lineHeight: 27 },
  section: { gap: 8 },
  row: { gap: 2, padding: 14, borderRadius: 16, backgroundColor: INK_SURFACES.surface },
});
