import { View } from 'react-native';
import { type MaterialCatalogOptions, useMaterialCatalog } from '@/hooks/materials/useMaterialCatalog';
import { useMobileCopy } from '@/i18n';
import { Button } from '../Button';
import { TextField } from '../TextField';
import { FontScaleText } from '../text';
import { materialSheetStyles as styles } from './materialSheetStyles';

const LONGEST_NAME = 120;

function hintFor(isFromCatalog: boolean, isUnavailable: boolean, requireCatalog: boolean): string {
  if (isFromCatalog) return 'Din catalogul firmei.';
  if (isUnavailable) return 'Catalogul se caută doar cu internet.';
  return requireCatalog
    ? 'Alege materialul din catalog.'
    : 'Alege din catalog sau scrie liber; gestionarul îl potrivește.';
}

/** Names a material: freely, or from the company's catalogue. */
export function MaterialCatalogPicker({
  requireCatalog = false,
  ...options
}: MaterialCatalogOptions & { requireCatalog?: boolean }) {
  const { copy } = useMobileCopy();
  const { offered, isUnavailable, type, pick } = useMaterialCatalog(options);
  const { name, materialId } = options.value;
  return (
    <View style={styles.group}>
      <TextField
        value={name}
        onChangeText={type}
        placeholder={copy('Ex: adeziv gresie')}
        accessibilityLabel={copy('Ce material?')}
        maxLength={LONGEST_NAME}
      />
      {offered.length > 0 && (
        <View style={styles.chips}>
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
    </View>
  );
}
