import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useMobileCopy } from '@/i18n';
import { Heading } from './Heading';
import { layout, type } from './pageStyles';
import { ScreenHeader } from './ScreenHeader';
import { FontScaleText } from './text';

/** Stands in the place of a screen that is not for this worker's role. */
export function InternalScreenNotice({ message }: { message?: string }) {
  const { copy } = useMobileCopy();
  const { top, bottom } = useSafeAreaInsets();
  return (
    <View style={[layout.page, { paddingTop: top, paddingBottom: bottom }]}>
      <ScreenHeader title="" />
      <View style={styles.centre}>
        <Heading isCentred text={copy('Ecran intern')} />
        <FontScaleText style={[type.muted, type.centred]}>
          {message ?? copy('Acesta e o unealtă pentru echipa tehnică — nu ai nimic de făcut aici.')}
        </FontScaleText>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  centre: { flex: 1, justifyContent: 'center', gap: 8, paddingHorizontal: 32, paddingBottom: 64 },
});
