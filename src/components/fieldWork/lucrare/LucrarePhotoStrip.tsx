import { ActivityIndicator, Image, Pressable, StyleSheet, View } from 'react-native';
import { useFileAddress } from '@/hooks/useFileAddress';
import { useMobileCopy } from '@/i18n';
import { type LucrarePhoto, MAX_LUCRARE_PHOTOS } from '@/services/fieldWork/tasks/lucrarePhoto';
import { INK_SURFACES, RADII, TONES, withOpacity } from '@/theme/ink';
import { Icon } from '../../Icon';
import { layout, type } from '../../pageStyles';
import { FontScaleText } from '../../text';
import { ActionButton, FieldLabel, fieldLayout } from '../pieces';

interface LucrarePhotoStripProps {
  photos: readonly LucrarePhoto[];
  required: boolean;
  disabled: boolean;
  error: string | null;
  onTake(): void;
  onRetry(uri: string): void;
}

const SPOKEN = { failed: 'Poza nu s-a trimis. Încearcă din nou', uploading: 'Se trimite poza', ready: 'Poză trimisă' };

export function LucrarePhotoStrip({ photos, required, disabled, error, onTake, onRetry }: LucrarePhotoStripProps) {
  const { copy } = useMobileCopy();
  return (
    <View style={fieldLayout.group}>
      <FieldLabel text={copy(required ? 'Poze (cerute de birou)' : 'Poze (opțional)')} />
      {photos.length > 0 && (
        <View style={fieldLayout.pair}>
          {photos.map((photo) => (
            <Tile key={photo.uri} disabled={disabled} photo={photo} onRetry={() => onRetry(photo.uri)} />
          ))}
        </View>
      )}
      {error && (
        <FontScaleText accessibilityLiveRegion="polite" style={type.warning}>
          {copy(error)}
        </FontScaleText>
      )}
      {photos.length < MAX_LUCRARE_PHOTOS && (
        <ActionButton
          icon="camera-outline"
          isDisabled={disabled}
          label={copy(photos.length === 0 ? 'Fă o poză' : 'Încă o poză')}
          onPress={onTake}
          variant="outline"
        />
      )}
    </View>
  );
}

function Tile({
  photo: { uri, state },
  disabled,
  onRetry,
}: {
  photo: LucrarePhoto;
  disabled: boolean;
  onRetry(): void;
}) {
  const { copy } = useMobileCopy();
  const address = useFileAddress(uri);
  const hasFailed = state === 'failed';
  return (
    <Pressable
      accessibilityRole={hasFailed ? 'button' : 'image'}
      accessibilityLabel={copy(SPOKEN[state])}
      disabled={disabled || !hasFailed}
      onPress={onRetry}
      style={styles.tile}
    >
      {address && <Image source={{ uri: address }} style={StyleSheet.absoluteFill} />}
      {state !== 'ready' && (
        <View style={[layout.centre, styles.dimmed]}>
          {hasFailed ? (
            <Icon name="refresh" size={28} color={TONES.amber.base} />
          ) : (
            <ActivityIndicator color={TONES.blue.base} />
          )}
        </View>
      )}
    </Pressable>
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
  dimmed: { backgroundColor: withOpacity(INK_SURFACES.pageBg, 0.65) },
});
