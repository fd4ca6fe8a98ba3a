/*
 * Lays out one pressable row: the art, a growing column of texts, and a chevron that turns into a
 * spinner while busy. Optional texts are tested with !!, so an empty string leaves no element
 * behind. Title and aside share a line that wraps when the title would become too narrow.
 */
import type { ReactNode } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { GN_ACCENTS } from '@/theme/ink';
import { Pressable } from '../Pressable';
import { layout, type } from '../pageStyles';
import { FontScaleText } from '../text';
import { IconOrSpinner } from './pieces';

interface LinkRowProps {
  /** An icon or initials. */
  art: ReactNode;
  kicker?: string;
  title: string;
  /** Beside the title: a time, a count. */
  aside?: string;
  isAsideNew?: boolean;
  preview?: string;
  /**
   * Swaps the icon only; presses still reach onPress.
   */
  isBusy?: boolean;
  /**
   * Read out in place of the texts inside the row, so it has to carry whatever of them matters.
   */
  accessibilityLabel: string;
  onPress(): void;
  children?: ReactNode;
}

/** A row that opens a conversation, or something that the office has sent. */
export function LinkRow(props: LinkRowProps) {
  const { art, kicker, title, aside, isAsideNew, preview, isBusy = false, children } = props;
  // The title's minimum grows with the system's text size: at a scale of 1.5 it claims 90 × 1.5 =
  // 135 points before the aside may stay beside it.
  const { fontScale } = useWindowDimensions();
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={props.accessibilityLabel}
      onPress={props.onPress}
      style={({ pressed }) => [layout.row, styles.row, pressed && layout.pressed]}
    >
      {art}
      <View style={layout.grow}>
        {!!kicker && <FontScaleText style={type.kicker}>{kicker}</FontScaleText>}
        <View style={[layout.row, styles.wrapping]}>
          <FontScaleText style={[type.strong, styles.title, { flexBasis: NARROWEST_TITLE * fontScale }]}>
            {title}
          </FontScaleText>
          {!!aside && (
            <FontScaleText style={isAsideNew ? [type.kicker, styles.new] : type.small}>{aside}</FontScaleText>
          )}
        </View>
        {!!preview && (
          <FontScaleText numberOfLines={2} style={type.small}>
            {preview}
          </FontScaleText>
        )}
        {children}
      </View>
      <IconOrSpinner icon="chevron-forward" isBusy={isBusy} color={type.small.color} />
    </Pressable>
  );
}

/** Where it would get less, what stands beside it goes below. */
const NARROWEST_TITLE = 90;

/**
 * The hidden overflow lets the badge's background follow its rounded corners on iOS.
 */
const styles = StyleSheet.create({
  row: { minHeight: 64, paddingVertical: 10 },
  wrapping: { flexWrap: 'wrap', rowGap: 2 },
  title: { flexGrow: 1, flexShrink: 1 },
  new: {
    overflow: 'hidden',
    paddingHorizontal: 8,
    paddingVertical: 2,
    borderRadius: 11,
    color: GN_ACCENTS.onLime,
    backgroundColor: GN_ACCENTS.lime,
  },
});
