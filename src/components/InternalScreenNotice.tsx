/*
 * Draws a centred heading with one muted sentence under it, inside the usual page frame.
 */
import { StyleSheet, View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import { Heading } from './Heading';
import { PageFrame } from './Page';
import { type } from './pageStyles';
import { FontScaleText } from './text';

/** Stands in the place of a screen that is not for this worker's role. */
export function InternalScreenNotice({ message }: { message?: string }) {
  const { copy } = useMobileCopy();
  // The built-in sentence appears only when `message` is null or undefined; an empty string is
  // shown as it is.
  return (
    <PageFrame>
      <View style={styles.centre}>
        <Heading isCentred text={copy('Ecran intern')} />
        <FontScaleText style={[type.muted, type.centred]}>
          {message ?? copy('Acesta e o unealtă pentru echipa tehnică — nu ai nimic de făcut aici.')}
        </FontScaleText>
      </View>
    </PageFrame>
  );
}

/**
 * The bottom padding of 64 lifts the centred text 32 points above the middle.
 */
const styles = StyleSheet.create({
  centre: { flex: 1, justifyContent: 'center', gap: 8, paddingHorizontal: 32, paddingBottom: 64 },
});
