/*
 * Translates a set of simple options into the props of `WorkerSheet`, which does the showing and
 * closing. The size decides how tall the sheet may grow and whether it scrolls, and `dark` picks
 * one of two looks built once when the module loads. Whatever is not translated, such as
 * `onClose`, `children` and `page`, passes through unchanged.
 */
import type { ReactNode } from 'react';
import { colors } from '@/theme';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { shadow } from '@/theme/shadow';
import { type SheetForm, WorkerSheet } from './WorkerSheet';

/** Parts of the window's height. */
const sizes = {
  sm: { tallest: 0.4, isFixed: false },
  md: { tallest: 0.55, isFixed: false },
  lg: { tallest: 0.7, isFixed: false },
  xl: { tallest: 0.85, isFixed: true },
  full: { tallest: 0.95, isFixed: true },
} as const;

interface ModalProps {
  isOpen: boolean;
  onClose: () => void;
  title?: string;
  children?: ReactNode;
  size?: keyof typeof sizes;
  showCloseButton?: boolean;
  dismissOnBackdrop?: boolean;
  swipeToDismiss?: boolean;
  dark?: boolean;
  page?: string;
}

/** The sheet in its larger form, for what needs most of the screen. */
export function Modal({
  isOpen,
  title = '',
  size = 'md',
  showCloseButton: hasCloseButton = true,
  dismissOnBackdrop: closesBeside = true,
  swipeToDismiss = true,
  dark = true,
  ...sheet
}: ModalProps) {
  // With `xl` the sheet gets 0.85 of the window's height and scrolls; with the default `md` it
  // gets 0.55 and does not.
  const { tallest, isFixed } = sizes[size];
  // `swipeToDismiss` rules both the handle and the gesture, so a handle is never offered on a
  // sheet that ignores the swipe.
  const form = { hasHandle: swipeToDismiss, hasCloseButton, closesBeside, look: dark ? darkLook : lightLook };
  return (
    <WorkerSheet
      {...sheet}
      visible={isOpen}
      title={title}
      scrollable={isFixed}
      tallest={tallest}
      closesBySwipe={swipeToDismiss}
      form={form}
    />
  );
}

export default Modal;

/**
 * Both looks share their shape and differ only in these four colours, so a change of radius or
 * padding here reaches both. It must stand above the two calls below, since a `const` cannot be
 * used before its line has run.
 */
const lookOf = (sheet: string, handle: string, line: string, well: string): SheetForm['look'] => ({
  backdrop: { backgroundColor: GN_ACCENTS.ink, opacity: 0.5 },
  sheet: {
    borderTopLeftRadius: 32,
    borderTopRightRadius: 32,
    backgroundColor: sheet,
    ...shadow(GN_ACCENTS.ink, -4, 0.15, 20, 20),
  },
  handle: { backgroundColor: handle },
  header: { paddingRight: 20, paddingTop: 12, paddingBottom: 12, borderBottomWidth: 1, borderBottomColor: line },
  title: { fontFamily: FONTS.medium, fontWeight: '500' },
  close: { borderRadius: 18, backgroundColor: well },
});

const { pageBg, surface, surfaceHair } = INK_SURFACES;
const darkLook = lookOf(pageBg, surfaceHair, surfaceHair, surface);
const lightLook = lookOf(surface, colors.slate[200], colors.slate[100], colors.slate[50]);
