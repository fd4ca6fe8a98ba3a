/*
 * Shows one photo of the conversation in a full-screen dialog, fitted whole within the safe area.
 * The dialog is visible for as long as it is mounted, so closing it is left to the parent, which
 * onClose tells; Android's back button takes the same path.
 */
import { Image, Modal, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Button } from '@/components/Button';
import { layout } from '@/components/pageStyles';
import { useFileAddress } from '@/hooks/useFileAddress';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { useMobileCopy } from '@/i18n';

export function PhotoViewer({ uri, onClose }: { uri: string; onClose(): void }) {
  const { copy } = useMobileCopy();
  const { top, bottom } = useSafeAreaInsets();
  // Until there is an address the image has no source and stays blank, while the close button
  // already works.
  const address = useFileAddress(uri);
  return (
    <Modal
      visible
      transparent
      statusBarTranslucent
      navigationBarTranslucent
      animationType={useReducedMotion() ? 'none' : 'fade'}
      onRequestClose={onClose}
    >
      <View accessibilityViewIsModal style={[layout.page, { paddingTop: top, paddingBottom: bottom }]}>
        <Image
          accessibilityLabel={copy('Fotografie din conversație')}
          resizeMode="contain"
          source={address ? { uri: address } : undefined}
          style={styles.photo}
        />
        <Button
          variant="secondary"
          label={copy('Închide')}
          accessibilityLabel={copy('Închide fotografia')}
          onPress={onClose}
          style={styles.close}
        />
      </View>
    </Modal>
  );
}

const styles = StyleSheet.create({ photo: { flex: 1, width: '100%' }, close: { margin: 16 } });
