/*
 * Small building blocks for the document screens: a scrolling column, a spinner, a failure with
 * its retry button, a heading card and a tab. They keep no state of their own; texts, flags and
 * handlers come in as props. The column's style is a hook apart from the column, so that a
 * FlatList can take the same margins and gaps as the ScrollView here.
 */
import type { ReactNode } from 'react';
import { ActivityIndicator, ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Button } from '@/components/Button';
import { MessageBanner } from '@/components/fieldWork/pieces';
import { Heading } from '@/components/Heading';
import { Pressable } from '@/components/Pressable';
import { layout, TITLE_SCALE, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS, INK_SURFACES, RADII } from '@/theme/ink';

/**
 * paddingBottom wins over the column's padding of 16: an inset of 34 leaves 58 below the last
 * item, and an inset of 0 leaves 24.
 */
export function useColumnStyle() {
  const { bottom } = useSafeAreaInsets();
  return [styles.column, { paddingBottom: bottom + 24 }];
}

export function Column({ children, isHeld = false }: { children: ReactNode; isHeld?: boolean }) {
  return (
    <ScrollView scrollEnabled={!isHeld} contentContainerStyle={useColumnStyle()}>
      {children}
    </ScrollView>
  );
}

export const Progress = () => <ActivityIndicator color={GN_ACCENTS.lime} size="large" style={styles.progress} />;

/**
 * A fragment, so the banner and the button become children of the parent and take their spacing
 * from its gap. The text has to arrive ready worded.
 */
export function Failure({ text, onRetry }: { text: string; onRetry: () => void }) {
  const { copy } = useMobileCopy();
  return (
    <>
      <MessageBanner message={{ kind: 'error', text }} />
      <Button variant="secondary" label={copy('Încearcă din nou')} onPress={onRetry} />
    </>
  );
}

export function DocumentCard(props: { document: { templateName: string; formNumber: string }; moment: string }) {
  return (
    <View style={[layout.card, styles.card]}>
      <FontScaleText style={type.kicker}>{props.document.formNumber}</FontScaleText>
      <Heading text={props.document.templateName} />
      <FontScaleText style={type.small}>{props.moment}</FontScaleText>
    </View>
  );
}

/**
 * The border is 1 wide in both states and only changes colour, so selecting a tab doesn't shift
 * its neighbours.
 */
export function Tab({ label, isSelected, onPress }: { label: string; isSelected: boolean; onPress: () => void }) {
  return (
    <Pressable
      accessibilityRole="tab"
      aria-selected={isSelected}
      onPress={onPress}
      style={({ pressed }) => [layout.target, styles.tab, isSelected && styles.selectedTab, pressed && layout.pressed]}
    >
      <FontScaleText
        maxFontSizeMultiplier={TITLE_SCALE}
        style={[type.strong, type.centred, !isSelected && styles.idleLabel]}
      >
        {label}
      </FontScaleText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  column: { gap: 16, padding: 16 },
  progress: { marginTop: 24 },
  card: { gap: 4 },
  tab: {
    flexGrow: 1,
    flexBasis: '45%',
    paddingHorizontal: 16,
    borderRadius: RADII.badge,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
  },
  selectedTab: { borderColor: GN_ACCENTS.lime, backgroundColor: INK_SURFACES.surfaceRaised },
  idleLabel: { color: INK_SURFACES.textMuted },
});
