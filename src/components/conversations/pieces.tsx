/*
 * Provides small parts for conversation views: a bubble, a message field, an icon that gives way
 * to a spinner, an alert line and shared layout styles. None of them keeps state; what they show
 * comes from the caller. Only the alert translates its text itself.
 */
import type { ReactNode } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { MAX_MESSAGE_CHARS } from '@/services/mobileAgent/conversations/draftStore';
import { GN_ACCENTS, INK_SURFACES, TONES, withOpacity } from '@/theme/ink';
import { Icon, type IconName } from '../Icon';
import { layout, type } from '../pageStyles';
import { TextField, type TextFieldProps } from '../TextField';
import { CopyText, FontScaleText } from '../text';

/**
 * One's own bubble sits at the right in a lime tint, the other at the left. The lower corner on
 * that side has a radius of 6 instead of 18.
 */
export function Bubble({ isOwn, author, children }: { isOwn: boolean; author?: string; children: ReactNode }) {
  return (
    <View style={[styles.bubble, isOwn ? styles.own : styles.other]}>
      {!!author && <FontScaleText style={type.kicker}>{author}</FontScaleText>}
      {children}
    </View>
  );
}

/**
 * The caller's props are spread last and win over the defaults. A style passed in therefore
 * replaces the input style, height limits included, and is not merged with it.
 */
export function MessageInput(props: TextFieldProps) {
  return (
    <View style={layout.grow}>
      <TextField multiline maxLength={MAX_MESSAGE_CHARS} style={styles.input} {...props} />
    </View>
  );
}

/**
 * Both forms measure 20, so the layout does not jump when isBusy changes.
 */
export function IconOrSpinner({ icon, isBusy, color }: { icon: IconName; isBusy: boolean; color: string }) {
  return isBusy ? <ActivityIndicator color={color} size={20} /> : <Icon name={icon} size={20} color={color} />;
}

/** Takes its text in Romanian. */
export function AlertText({ children, isError = false }: { children: string; isError?: boolean }) {
  return (
    <CopyText accessibilityRole="alert" style={[type.small, { color: TONES[isError ? 'red' : 'amber'].base }]}>
      {children}
    </CopyText>
  );
}

/**
 * Aligning the composer row to its end keeps the controls at the bottom while the input grows
 * taller.
 */
export const chatLayout = StyleSheet.create({
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 8,
    minHeight: 64,
    paddingHorizontal: 8,
    paddingVertical: 6,
  },
  messages: { flexGrow: 1, gap: 8, padding: 16 },
  composer: { gap: 6, paddingHorizontal: 12, paddingTop: 8 },
  composerRow: { flexDirection: 'row', alignItems: 'flex-end', gap: 8 },
});

const styles = StyleSheet.create({
  bubble: { maxWidth: '86%', gap: 2, paddingHorizontal: 14, paddingVertical: 10, borderRadius: 18, borderWidth: 1 },
  own: {
    alignSelf: 'flex-end',
    borderBottomRightRadius: 6,
    backgroundColor: withOpacity(GN_ACCENTS.lime, 0.1),
    borderColor: withOpacity(GN_ACCENTS.lime, 0.22),
  },
  other: {
    alignSelf: 'flex-start',
    borderBottomLeftRadius: 6,
    backgroundColor: INK_SURFACES.surfaceRaised,
    borderColor: INK_SURFACES.surfaceHair,
  },
  input: { minHeight: 52, maxHeight: 128, paddingVertical: 8, textAlignVertical: 'center' },
});
