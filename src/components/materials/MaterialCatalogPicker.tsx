/*
 * Combines a text field for a material's name with buttons for matching catalogue entries and a
 * hint that explains the current situation. The catalogue hook receives the caller's options and
 * gives back the offers and the two ways to change the value, by typing and by picking. Layout
 * events then drive the scrolling: the picker notes its own position, and offers that appear while
 * the field has the focus bring it into view.
 */
import { type ReactNode, useRef } from 'react';
import { type TextInput, View } from 'react-native';
import { type MaterialCatalogOptions, useMaterialCatalog } from '@/hooks/materials/useMaterialCatalog';
import { useMobileCopy } from '@/i18n';
import { Button } from '../Button';
import { FieldLabel } from '../fieldWork/pieces';
import { TextField } from '../TextField';
import { FontScaleText } from '../text';
import { useSheetScroll } from '../WorkerSheet';
import { materialSheetStyles as styles } from './materialSheetStyles';

const LONGEST_NAME = 120;

/**
 * The order matters: a material already picked keeps its hint also when the catalogue cannot be
 * reached. The texts are returned untranslated and go through copy where they are shown.
 */
function hintFor(isFromCatalog: boolean, isUnavailable: boolean, requireCatalog: boolean): string {
  if (isFromCatalog) return 'Din catalogul firmei.';
  if (isUnavailable) return 'Catalogul se caută doar cu internet.';
  return requireCatalog
    ? 'Alege materialul din catalog.'
    : 'Alege din catalog sau scrie liber; gestionarul îl potrivește.';
}

interface MaterialCatalogPickerProps extends MaterialCatalogOptions {
  label: string;
  requireCatalog?: boolean;
  /** What belongs to the material under the same label. */
  children?: ReactNode;
}

/** Names a material: freely, or from the company's catalogue. Stands by itself in the form of a sheet. */
export function MaterialCatalogPicker({
  label,
  requireCatalog = false,
  children,
  ...options
}: MaterialCatalogPickerProps) {
  const { copy } = useMobileCopy();
  // The type taken from the hook is the handler for typing, not the text styles that other
  // components import under that name.
  const { offered, isUnavailable, type, pick } = useMaterialCatalog(options);
  const { name, materialId } = options.value;
  const scrollTo = useSheetScroll();
  const field = useRef<TextInput>(null);
  // The position is measured against the direct parent, so it serves as a scroll target only while
  // the picker stands directly in the sheet's scrolled content. A ref suffices, as nothing drawn
  // depends on it.
  const top = useRef(0);
  return (
    <View
      onLayout={({ nativeEvent }) => {
        top.current = nativeEvent.layout.y;
      }}
      style={styles.group}
    >
      <FieldLabel text={label} />
      <TextField
        ref={field}
        value={name}
        onChangeText={type}
        placeholder={copy('Ex: adeziv gresie')}
        accessibilityLabel={copy('Ce material?')}
        maxLength={LONGEST_NAME}
      />
      {offered.length > 0 && (
        // The keyboard covers what appears below the field. Whoever writes elsewhere by then stays there.
        <View onLayout={() => field.current?.isFocused() && scrollTo(top.current)} style={styles.chips}>
          {offered.map((row) => (
            <Button
              key={row.materialId}
              accessibilityLabel={copy('Alege {{name}}', { name: row.name })}
              label={row.unit ? `${row.name} · ${row.unit}` : row.name}
              onPress={() => pick(row)}
              size="sm"
              style={{ maxWidth: '100%' }}
              variant="secondary"
            />
          ))}
        </View>
      )}
      <FontScaleText style={styles.hint}>{copy(hintFor(!!materialId, isUnavailable, requireCatalog))}</FontScaleText>
      {children}
    </View>
  );
}
