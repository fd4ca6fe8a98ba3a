/*
 * Shared building blocks for the field work screens: icon lines, banners, fact rows, card heads,
 * choice groups and the spacing they use. The larger pieces are made of the smaller ones, so
 * `MessageBanner` draws a `Banner`, which draws an `IconLine`, and a change to the line shows in
 * all three. They keep no state of their own and take their values and callbacks from the parent.
 * Apart from `MessageBanner`, which translates its message, they expect texts that are ready to
 * show.
 */
import type { ReactNode } from 'react';
import { type AccessibilityProps, ScrollView, StyleSheet, View } from 'react-native';
import { type TextParams, useMobileCopy } from '@/i18n';
import { GN_ACCENTS, INK_SURFACES, RADII, TONES, type Tone } from '@/theme/ink';
import { StatusBadge } from '../hours/StatusBadge';
import { Icon, type IconName } from '../Icon';
import { materialSheetStyles } from '../materials/materialSheetStyles';
import { Pressable } from '../Pressable';
import { layout, type } from '../pageStyles';
import { FontScaleText } from '../text';
import { ChoiceFromList, type ChoicesProps, MOST_CHIPS } from './ChoiceFromList';

/** A Romanian text, looked up where it is shown. */
export interface DetailMessage {
  kind: 'success' | 'error';
  text: string;
  /**
   * Filled into `text` during the lookup, so `text` must stay the template and not the finished
   * sentence.
   */
  params?: TextParams;
}

/**
 * Exported for other components, so a changed gap or padding here moves their layout too.
 */
export const fieldLayout = StyleSheet.create({
  page: { width: '100%', maxWidth: 640, alignSelf: 'center', gap: 18, padding: 20 },
  group: { gap: 10 },
  card: { ...layout.card, gap: 12 },
  /** Side by side where they fit: buttons with `isHalf`, or photos. */
  pair: { flexDirection: 'row', flexWrap: 'wrap', gap: 10 },
});

interface IconLineProps {
  icon: IconName;
  text: string;
  isWarning?: boolean;
  /** Of the icon. */
  color?: string;
}

/**
 * The default colour depends on `isWarning`, which therefore has to come before it in the list. A
 * colour that is passed in wins over the warning amber. The remaining accessibility props go to
 * the outer View.
 */
export function IconLine({
  icon,
  text,
  isWarning = false,
  color = isWarning ? TONES.amber.base : GN_ACCENTS.steel,
  ...announced
}: IconLineProps & AccessibilityProps) {
  return (
    <View {...announced} style={styles.line}>
      <Icon name={icon} size={20} color={color} />
      <FontScaleText style={[styles.lineText, layout.grow]}>{text}</FontScaleText>
    </View>
  );
}

/** A line on a tint, said aloud when it changes. */
export function Banner({ children, isAlert, ...line }: IconLineProps & { children?: ReactNode; isAlert?: boolean }) {
  // `isAlert` joins the banner into one accessible element, so leave it off when the children hold
  // something to press. `isWarning` acts twice: it tints the background here and, passed on within
  // `line`, colours the icon.
  return (
    <View
      accessible={isAlert}
      accessibilityLiveRegion="polite"
      accessibilityRole={isAlert ? 'alert' : undefined}
      style={[styles.banner, line.isWarning && styles.warningTint]}
    >
      <IconLine {...line} />
      {children}
    </View>
  );
}

/**
 * Any kind other than 'error' gets the check mark and the plain background.
 */
export function MessageBanner({ message }: { message: DetailMessage }) {
  const { copy } = useMobileCopy();
  const isError = message.kind === 'error';
  return (
    <Banner
      isAlert
      icon={isError ? 'alert-circle-outline' : 'checkmark-circle-outline'}
      isWarning={isError}
      text={copy(message.text, message.params)}
    />
  );
}

interface FactRowProps {
  icon: IconName;
  color?: string;
  label: string;
  value: string;
}

/**
 * Label and value are read out together, because the row is a single accessible element.
 */
export function FactRow({ icon, color = INK_SURFACES.textMuted, label, value }: FactRowProps) {
  return (
    <View accessible style={layout.row}>
      <Icon name={icon} size={20} color={color} />
      <View style={layout.grow}>
        <FontScaleText style={type.small}>{label}</FontScaleText>
        <FontScaleText style={type.body}>{value}</FontScaleText>
      </View>
    </View>
  );
}

interface CardHeadProps {
  icon?: IconName;
  title: string;
  /**
   * Without it the title may take as many lines as it needs.
   */
  titleLines?: number;
  /** How far it has come. */
  state: string;
  /**
   * Only these two shades are needed, so a caller may pass a pair of its own instead of a full
   * `Tone`.
   */
  tone: Pick<Tone, 'base' | 'tint'>;
}

/**
 * The row may wrap, so a long title pushes the badge to the next line rather than squeezing it.
 */
export function CardHead({ icon, title, titleLines, state, tone }: CardHeadProps) {
  return (
    <View style={[layout.row, styles.head]}>
      {icon && <Icon name={icon} size={20} color={INK_SURFACES.textMuted} />}
      <FontScaleText numberOfLines={titleLines} style={[type.strong, styles.title]}>
        {title}
      </FontScaleText>
      <StatusBadge label={state} tone={tone} />
    </View>
  );
}

/**
 * A group in which one value is chosen, drawn as wrapping chips, as one scrolling row, or through
 * `ChoiceFromList` when there are many options. The choice itself belongs to the parent. It is
 * compared with `===`, so an object has to be the same instance to appear as chosen.
 */
export function Choices<Value>(choice: ChoicesProps<Value>) {
  const { label, options, chosen, onChoose, isDisabled = false, isOneRow = false } = choice;
  const { chips, chip, selectedChip } = materialSheetStyles;
  // Exactly `MOST_CHIPS` options still give chips; one more switches to the list. Length wins over
  // `isOneRow`, which then has no effect on the drawing here.
  const isLong = options.length > MOST_CHIPS;
  // False for a long list, which also turns off both chip layouts below. The key is the value as a
  // string, so options such as 1 and '1' would clash. For the chosen chip, the warning style goes
  // before the one-row style, and that before the default.
  const drawn =
    !isLong &&
    options.map(({ value, text, isWarning, accessibilityLabel = text }) => (
      <Pressable
        key={String(value)}
        accessibilityRole="radio"
        accessibilityLabel={accessibilityLabel}
        aria-checked={value === chosen}
        aria-selected={value === chosen}
        disabled={isDisabled}
        onPress={() => onChoose(value)}
        style={({ pressed }) => [
          chip,
          value === chosen && (isWarning ? styles.warningChip : isOneRow ? styles.mainChip : selectedChip),
          pressed && layout.pressed,
        ]}
      >
        <FontScaleText style={[type.body, type.centred]}>{text}</FontScaleText>
      </Pressable>
    ));
  // The group is dimmed as a whole when disabled. Chips are blocked one by one above, while the
  // long list gets `isDisabled` among the props it is handed.
  return (
    <View
      accessibilityRole="radiogroup"
      accessibilityLabel={label}
      style={[fieldLayout.group, isDisabled && styles.disabled]}
    >
      {!!label && <FieldLabel text={label} />}
      {isLong && <ChoiceFromList {...choice} />}
      {drawn && isOneRow && (
        <ScrollView horizontal contentContainerStyle={styles.oneRow} showsHorizontalScrollIndicator={false}>
          {drawn}
        </ScrollView>
      )}
      {drawn && !isOneRow && <View style={chips}>{drawn}</View>}
    </View>
  );
}

export const FieldLabel = ({ text }: { text: string }) => <FontScaleText style={styles.label}>{text}</FontScaleText>;

/**
 * `lineText` and `label` spread a shared text style first and then override its size, so their own
 * values must stay after the spread.
 */
const styles = StyleSheet.create({
  head: { flexWrap: 'wrap', rowGap: 6 },
  title: { flexGrow: 1 },
  oneRow: { gap: 8 },
  mainChip: { borderColor: GN_ACCENTS.lime },
  line: { flexDirection: 'row', gap: 10 },
  lineText: { ...type.body, fontSize: 15, lineHeight: 21 },
  banner: { gap: 4, padding: 14, borderRadius: RADII.badge, backgroundColor: INK_SURFACES.surfaceRaised },
  warningTint: { backgroundColor: TONES.amber.tint },
  warningChip: { borderColor: TONES.amber.base, backgroundColor: TONES.amber.tint },
  label: { ...type.warning, fontSize: 14, lineHeight: 20, color: INK_SURFACES.text },
  disabled: { opacity: 0.5 },
});
