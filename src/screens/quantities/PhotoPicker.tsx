import { Image, Pressable, StyleSheet, View } from 'react-native';
import { ActionButton, FieldLabel, fieldLayout } from '@/components/fieldWork/pieces';
import { Icon } from '@/components/Icon';
import { useFileAddress } from '@/hooks/useFileAddress';
import { useMobileCopy } from '@/i18n';
import { MAX_QUANTITY_PHOTOS } from '@/services/worksiteQuantities/quantityRules';
import { INK_SURFACES, RADII, withOpacity } from '@/theme/ink';
import type { PhotoSource } from './pickQuantityPhotos';

interface PhotoPickerProps {
  uris: readonly string[];
  onAdd(source: PhotoSource): void;
  onRemove(place: number): void;
}

export function PhotoPicker({ uris, onAdd, onRemove }: PhotoPickerProps) {
  const { copy } = useMobileCopy();
  return (
    <View style={fieldLayout.group}>
      <FieldLabel text={copy('Poze ({{count}} din {{max}})', { count: uris.length, max: MAX_QUANTITY_PHOTOS })} />
      {uris.length > 0 && (
        <View style={fieldLayout.pair}>
          {uris.map((uri, place) => (
            <Thumbnail
              key={uri}
              uri={uri}
              removeLabel={copy('Scoate poza {{number}}', { number: place + 1 })}
              onRemove={() => onRemove(place)}
            />
          ))}
        </View>
      )}
      {uris.length < MAX_QUANTITY_PHOTOS && (
        <View style={fieldLayout.pair}>
          <ActionButton
            accessibilityLabel={copy('Fă o poză')}
            icon="camera-outline"
            label={copy('Cameră')}
            onPress={() => onAdd('camera')}
            isHalf
            variant="outline"
          />
          <ActionButton
            accessibilityLabel={copy('Alege din galerie')}
            icon="images-outline"
            label={copy('Galerie')}
            onPress={() => onAdd('gallery')}
            isHalf
            variant="outline"
          />
        </View>
      )}
    </View>
  );
}

function Thumbnail({ uri, removeLabel, onRemove }: { uri: string; removeLabel: string; onRemove(): void }) {
  const address = useFileAddress(uri);
  return (
    <View style={styles.tile}>
      {address && <Image source={{ uri: address }} style={StyleSheet.absoluteFill} />}
      <Pressable accessibilityRole="button" accessibilityLabel={removeLabel} onPress={onRemove} style={styles.remove}>
        <View style={styles.cross}>
          <Icon name="close" size={18} color={INK_SURFACES.text} />
        </View>
      </Pressable>
    </View>
  );
}

const styles = StyleSheet.create({
  tile: {
    width: 84,
    height: 84,
    borderRadius: RADII.badge,
    overflow: 'hidden',
    backgroundColor: INK_SURFACES.surfaceRaised,
  },
  remove: {
    position: 'absolute',
    top: 0,
    right: 0,
    width: 48,
    height: 48,
    padding: 6,
    alignItems: 'flex-end',
  },
  cross: { padding: 5, borderRadius: RADII.pill, backgroundColor: withOpacity(INK_SURFACES.pageBg, 0.7) },
});
