import { StyleSheet, View } from 'react-native';
import { TONES, type ToneName } from '@/theme/ink';
import { Icon, type IconName } from '../Icon';

/** The icon at the head of a row. */
export function IconTile({ name, tone = 'ink' }: { name: IconName; tone?: ToneName }) {
  return (
    <View style={[styles.tile, { backgroundColor: TONES[tone].tint }]}>
      <Icon name={name} size={20} color={TONES[tone].base} />
    </View>
  );
}

const styles = StyleSheet.create({
  tile: { width: 42, height: 42, borderRadius: 14, alignItems: 'center', justifyContent: 'center' },
});
