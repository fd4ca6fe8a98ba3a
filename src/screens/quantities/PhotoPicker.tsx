/*
 * Draws the photos held by a form and offers the camera and the gallery while there is room for
 * more. It is fully controlled: a tap reports a source or a uri to the owner, and the tiles, the
 * count and the buttons follow from the props that come back.
 */
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { PhotoTile } from '@/components/fieldWork/PhotoTile';
import { FieldLabel, fieldLayout } from '@/components/fieldWork/pieces';
import { useMobileCopy } from '@/i18n';
import { MAX_QUANTITY_PHOTOS } from '@/services/worksiteQuantities/quantityRules';
import { TONES } from '@/theme/ink';
import type { PhotoSource } from './pickQuantityPhotos';

interface PhotoPickerProps {
  /**
   * Each uri is also the React key of its tile, so the same one must not appear twice. The order
   * here is the order shown.
   */
  uris: readonly string[];
  /** One more is on its way. */
  isPicking: boolean;
  /**
   * The buttons depend on the count alone and stay while a photo is on its way, so keeping two
   * picks apart is up to the owner.
   */
  onAdd(source: PhotoSource): void;
  onRemove(uri: string): void;
}

export function PhotoPicker({ uris, isPicking, onAdd, onRemove }: PhotoPickerProps) {
  const { copy } = useMobileCopy();
  // The label counts only photos already held. With two held and one on its way it says 2, the
  // tiles take places 0 and 1, and the spinner takes place 2. With none held and none coming, the
  // row of tiles is left out.
  return (
    <View style={fieldLayout.group}>
      <FieldLabel text={copy('Poze ({{count}} din {{max}})', { count: uris.length, max: MAX_QUANTITY_PHOTOS })} />
      {(uris.length > 0 || isPicking) && (
        <View style={fieldLayout.pair}>
          {uris.map((uri, place) => (
            <PhotoTile key={uri} uri={uri} place={place} onRemove={() => onRemove(uri)} />
          ))}
          {isPicking && (
            <PhotoTile uri="" place={uris.length}>
              <ActivityIndicator color={TONES.blue.base} style={StyleSheet.absoluteFill} />
            </PhotoTile>
          )}
        </View>
      )}
      {uris.length < MAX_QUANTITY_PHOTOS && (
        <View style={fieldLayout.pair}>
          <Button
            accessibilityLabel={copy('Fă o poză')}
            icon="camera-outline"
            label={copy('Cameră')}
            onPress={() => onAdd('camera')}
            isHalf
            variant="outline"
          />
          <Button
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
