/*
 * Holds the pieces that the recovery screens share: the header for the current state, a labelled
 * date and the common styles. Header and date row look up their fixed texts themselves, so callers
 * pass the plain Romanian ones. Translating them beforehand would look them up twice.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { Heading } from '@/components/Heading';
import { Icon, type IconName } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { formatWorkerDate } from '@/utils/workerDate';

/**
 * `as const` keeps the literal values. As plain strings they would not fit
 * `Intl.DateTimeFormatOptions`.
 */
const MOMENT = { day: 'numeric', month: 'short', year: 'numeric', hour: '2-digit', minute: '2-digit' } as const;
export const TO_THE_SECOND = { ...MOMENT, second: '2-digit' } as const;

interface StateHeaderProps {
  icon: { name: IconName; color: string };
  /** Both are looked up here. */
  title: string;
  /**
   * Missing or empty, it draws no line. The test turns it into a boolean, because a bare empty
   * string inside a `View` is not allowed in React Native.
   */
  body?: string;
  /**
   * Drawn below the texts and inside the live region, so changes here can be announced as well.
   */
  children?: ReactNode;
}

/** Where things stand. A screen reader says it whenever it changes. */
export function StateHeader({ icon, title, body, children }: StateHeaderProps) {
  const { copy } = useMobileCopy();
  return (
    <View accessibilityLiveRegion="polite" style={styles.header}>
      <Icon {...icon} size={32} />
      <View style={[layout.grow, styles.texts]}>
        <Heading text={copy(title)} />
        {!!body && <FontScaleText style={type.muted}>{copy(body)}</FontScaleText>}
        {children}
      </View>
    </View>
  );
}

interface DatedRowProps {
  label: string;
  moment: number | null;
  /** In place of a moment that is not known. */
  otherwise?: string;
  format?: Intl.DateTimeFormatOptions;
}

/**
 * Only null counts as unknown. A moment of 0 is a valid time and is formatted like others.
 */
export function DatedRow({ label, moment, otherwise = '—', format = MOMENT }: DatedRowProps) {
  const { copy } = useMobileCopy();
  return (
    <View style={styles.dated}>
      <FontScaleText style={type.small}>{copy(label)}</FontScaleText>
      <FontScaleText style={type.strong}>
        {moment === null ? copy(otherwise) : formatWorkerDate(moment, format)}
      </FontScaleText>
    </View>
  );
}

/**
 * In `card` the shared style is spread first, so that the gap and padding given here win over its
 * own.
 */
export const styles = StyleSheet.create({
  view: { gap: 14 },
  header: { flexDirection: 'row', alignItems: 'flex-start', gap: 12 },
  texts: { gap: 4 },
  dated: { gap: 2 },
  /** With large letters the state goes below the step. */
  step: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    justifyContent: 'space-between',
    columnGap: 12,
  },
  card: { ...layout.card, gap: 12, padding: 16 },
});
