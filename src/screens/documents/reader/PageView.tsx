/*
 * Shows the reader's current page as an image that scrolls both ways, or a placeholder while there
 * is no image or no address for its file. The image reports to the reader once it has loaded or
 * failed; a load ends the reader's loading state and counts the page as seen, a failure replaces
 * the page with the placeholder and its warning icon.
 */
import { Image, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { Icon } from '@/components/Icon';
import { type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useFileAddress } from '@/hooks/useFileAddress';
import { useMobileCopy } from '@/i18n';
import { INK_SURFACES, TONES } from '@/theme/ink';
import type { PdfReader } from './usePdfReader';

const HEIGHT_WITHOUT_PAGE = 440;
const SHARE_OF_WINDOW = 0.58;

export function PageView({ reader, pageWidth, position }: { reader: PdfReader; pageWidth: number; position: string }) {
  const { copy } = useMobileCopy();
  const window = useWindowDimensions();
  const { image, zoom, error } = reader;
  const address = useFileAddress(image?.uri);
  const width = pageWidth * zoom;
  // Keeps the image's proportions: a pageWidth of 300 at zoom 2 makes the width 600, and an image
  // of 800 by 1200 then gets 600 * 1200 / 800 = 900.
  const height = image ? (width * image.height) / image.width : HEIGHT_WITHOUT_PAGE;

  // The frame takes at most 0.58 of the window, 464 of 800, and scrolling reaches the rest. Both
  // handlers pass the image they belong to, because the reader ignores a report about an image it
  // no longer holds.
  return (
    <View style={[styles.frame, { height: Math.min(height, window.height * SHARE_OF_WINDOW) }]}>
      {image && address ? (
        // Made anew for each image, so that each page begins at its top.
        <ScrollView key={image.uri} nestedScrollEnabled>
          <ScrollView horizontal nestedScrollEnabled>
            <Image
              accessible
              accessibilityLabel={copy('Imagine PDF: {{page}}. Textul nu este disponibil pentru cititorul de ecran.', {
                page: position,
              })}
              fadeDuration={0}
              source={{ uri: address }}
              style={{ width, height }}
              onLoad={() => reader.noteShown(image)}
              onError={() => reader.noteUnreadable(image)}
            />
          </ScrollView>
        </ScrollView>
      ) : (
        <View style={styles.placeholder}>
          {!!error && <Icon name="alert-circle-outline" size={32} color={TONES.amber.base} />}
          <FontScaleText accessibilityLiveRegion="polite" style={type.muted}>
            {copy(error ? 'Pagina nu este disponibilă' : 'Pregătim pagina…')}
          </FontScaleText>
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  frame: { borderRadius: 8, backgroundColor: INK_SURFACES.surfaceRaised, overflow: 'hidden' },
  placeholder: { height: 300, alignItems: 'center', justifyContent: 'center', gap: 8 },
});
