/*
 * Shows a search box with an icon, a text input and a button that empties it. It holds no text
 * itself: typing and clearing both go out through onChangeText, and the owner must hand the new
 * text back as value or the input will not keep it.
 */
import { StyleSheet, TextInput, View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { Icon } from '../Icon';
import { Pressable } from '../Pressable';

interface WorkerSearchFieldProps {
  value: string;
  onChangeText: (text: string) => void;
  placeholder: string;
}

/**
 * The placeholder is also the spoken label, because it disappears from view once there is text.
 * The clear button appears for any text that is not empty, so also for spaces alone.
 */
export function WorkerSearchField({ value, onChangeText, placeholder }: WorkerSearchFieldProps) {
  const { copy } = useMobileCopy();
  return (
    <View style={styles.search}>
      <Icon name="search-outline" size={20} color={INK_SURFACES.textFaint} />
      <TextInput
        accessibilityLabel={placeholder}
        autoCapitalize="none"
        autoCorrect={false}
        onChangeText={onChangeText}
        placeholder={placeholder}
        placeholderTextColor={INK_SURFACES.textFaint}
        returnKeyType="search"
        selectionColor={GN_ACCENTS.steel}
        style={styles.searchInput}
        value={value}
      />
      {value !== '' && (
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={copy('Șterge căutarea')}
          onPress={() => onChangeText('')}
          style={styles.clear}
        >
          <Icon name="close-circle" size={19} color={INK_SURFACES.textMuted} />
        </Pressable>
      )}
    </View>
  );
}

/**
 * The button of 48 is lower than the input of 50, so the box does not jump when it appears. It
 * brings its own space around the icon, hence no padding at the right.
 */
const styles = StyleSheet.create({
  search: {
    flexDirection: 'row',
    alignItems: 'center',
    paddingLeft: 16,
    borderRadius: 16,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.surface,
  },
  searchInput: {
    flex: 1,
    minHeight: 50,
    minWidth: 0,
    paddingHorizontal: 12,
    fontFamily: FONTS.regular,
    fontSize: 14,
    color: INK_SURFACES.text,
  },
  clear: { minWidth: 48, minHeight: 48, alignItems: 'center', justifyContent: 'center' },
});
