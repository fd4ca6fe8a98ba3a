import type { ReactNode } from 'react';
import { Image, StyleSheet, View } from 'react-native';
import { useFileAddress } from '@/hooks/useFileAddress';
import { useMobileCopy } from '@/i18n';
import { INK_SURFACES, RADII, withOpacity } from '@/theme/ink';
import { Icon } from '../Icon';
import { Pressable } from '../Pressable';

interface PhotoTileProps {
  uri: string;
  /** In its row, from 0. */
  place: number;
  isDisabled?: boolean;
  /** Left out where he cannot take it out any more. */
  onRemove?: () => void;
  /** Lies over the photo. */
  children?: ReactNode;
}

/** A photo that somebody hands in, with the cross that takes it out again. */
export function PhotoTile({ uri, place, isDisabled, onRemove, children }: PhotoTileProps) {
  const { copy } = useMobileCopy();
  const address = useFileAddress(uri.startsWith('file:') ? uri : null);
  return (
    <View style={styles.tile}>
      <Icon name="image-outline" size={28} color={INK_SURFACES.textMuted} />
      {address && <Image source={{ uri: address }} style={StyleSheet.absoluteFill} />}
      {children}
      {onRemove && (
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={copy('Scoate poza {{number}}', { number: place + 1 })}
          disabled={isDisabled}
          onPress={onRemove}
          style={styles.remove}
        >
          <View style={styles.cross}>
            <Icon name="close" size={18} color={INK_SURFACES.text} />
          </View>
        </Pressable>
      )}
    </View>
  );
}

const TARGET = 48;

const styles = StyleSheet.create({
  tile: {
    // All else stays clear of the middle, where a photo that was not sent is pressed.
    width: 2 * TARGET + 4,
    height: 2 * TARGET + 4,
    borderRadius: RADII.badge,
    overflow: 'hidden',
    justifyContent: 'flex-end',
    padding: 8,
    backgroundColor: INK_SURFACES.surfaceRaised,
  },
  remove: {
    position: 'absolute',
    top: 0,
    right: 0,
    width: TARGET,
    height: TARGET,
    padding: 6,
    alignItems: 'flex-end',
  },
  cross: { padding: 5, borderRadius: RADII.pill, backgroundColor: withOpacity(INK_SURFACES.pageBg, 0.7) },
});
