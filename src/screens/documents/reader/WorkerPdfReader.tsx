/*
 * Lays out a document's original PDF with page buttons, a zoom button, the page itself and a count
 * of the pages opened. usePdfReader holds the state: the buttons call its turn, toggleZoom and
 * reopen, a new image comes back through the same object, and PageView tells it when that image
 * has appeared. What is added here is the wording, the sizes and the limits on what can be
 * pressed.
 */
import { memo } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { Button } from '@/components/Button';
import { Banner, IconLine } from '@/components/fieldWork/pieces';
import { Icon } from '@/components/Icon';
import { LARGE_FONT_SCALE, layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS } from '@/theme/ink';
import { Failure } from '../pieces';
import { PageView } from './PageView';
import { type PdfReaderInputs, usePdfReader } from './usePdfReader';

const MARGINS = 32;
const LEAST_PAGE_WIDTH = 200;

/**
 * memo skips a render while the props are shallowly equal, so a parent that passes a new
 * onReviewed on each render loses that saving.
 */
export const WorkerPdfReader = memo(function WorkerPdfReader(inputs: PdfReaderInputs) {
  const { copy } = useMobileCopy();
  const { width, scale, fontScale } = useWindowDimensions();
  // A window 360 wide leaves 328 for the page; one 220 wide would leave 188 and gets 200 instead.
  const pageWidth = Math.max(LEAST_PAGE_WIDTH, width - MARGINS);
  // Pages are rendered in physical pixels: 328 at a scale of 3 asks for 984, and the hook doubles
  // that at zoom 2. A changed window width therefore renders the page again.
  const reader = usePdfReader(inputs, pageWidth * scale);
  const { content, page, zoom, error, isBusy, displayed } = reader;
  // Zero for a document without a PDF; page >= count - 1 then holds at once and keeps the next
  // button disabled.
  const count = content?.pageCount ?? 0;
  const position = copy('Pagina {{page}} din {{count}}', { page: page + 1, count });
  const isSideBySide = fontScale <= LARGE_FONT_SCALE;
  const turning = { variant: 'secondary', size: 'sm', style: isSideBySide && layout.grow } as const;

  // turn doesn't check its range, so the isDisabled conditions keep page between 0 and count - 1.
  // An error counts as busy too, which leaves the retry button as the way on; reopen begins again
  // at page 0 with no page counted as opened.
  return (
    <View style={styles.reader}>
      <View style={layout.row}>
        <Icon name="document-text-outline" size={22} color={GN_ACCENTS.steel} />
        <FontScaleText accessibilityRole="header" style={[type.heading, layout.grow]}>
          {copy('Documentul original')}
        </FontScaleText>
      </View>
      <FontScaleText selectable style={type.small}>
        {content?.fileName}
      </FontScaleText>
      {reader.hasVerifiedCopy && (
        <IconLine
          icon="checkmark-circle-outline"
          text={copy('Copie verificată pe telefon. Disponibilă și fără internet.')}
        />
      )}
      {reader.usesScreenReader && (
        <Banner
          icon="alert-circle-outline"
          isAlert
          isWarning
          text={copy(
            'Acest PDF este afișat ca imagine, fără text accesibil pentru cititorul de ecran. Cere responsabilului o versiune accesibilă înainte de semnare.',
          )}
        />
      )}
      <View style={[styles.turning, isSideBySide && styles.sideBySide]}>
        <Button
          {...turning}
          label={copy('Pagina anterioară')}
          isDisabled={isBusy || page === 0}
          onPress={() => reader.turn(-1)}
        />
        <Button
          {...turning}
          label={copy('Pagina următoare')}
          isDisabled={isBusy || page >= count - 1}
          onPress={() => reader.turn(1)}
        />
      </View>
      <View style={layout.row}>
        <FontScaleText accessibilityLiveRegion="polite" style={[type.strong, layout.grow]}>
          {position}
        </FontScaleText>
        <Button
          variant="outline"
          size="sm"
          label={copy(zoom === 1 ? 'Mărește pagina' : 'Pagina întreagă')}
          isDisabled={isBusy}
          onPress={reader.toggleZoom}
        />
      </View>
      <PageView reader={reader} pageWidth={pageWidth} position={position} />
      {error ? (
        <Failure text={error} onRetry={reader.reopen} />
      ) : (
        <FontScaleText accessibilityLiveRegion="polite" style={type.small}>
          {copy('Pagini deschise: {{opened}} din {{count}}', { opened: displayed.length, count })}
        </FontScaleText>
      )}
      {inputs.onReviewed && !reader.isReviewed && !error && (
        <FontScaleText style={type.warning}>
          {copy('Parcurge toate paginile înainte să confirmi documentul.')}
        </FontScaleText>
      )}
    </View>
  );
});

const styles = StyleSheet.create({
  reader: { gap: 10 },
  turning: { gap: 8 },
  sideBySide: { flexDirection: 'row' },
});
