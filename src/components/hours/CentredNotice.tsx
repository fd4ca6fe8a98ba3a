/*
 * Draws the two centred columns that can take a list's place: an icon badge with a title and a
 * text, or a spinner with one text. They share one padded style, so both sit with the same
 * spacing, and neither keeps any state.
 */
import type { ReactNode } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { GN_ACCENTS, type ToneName } from '@/theme/ink';
import type { IconName } from '../Icon';
import { IconBadge } from '../list/ListRow';
import { type } from '../pageStyles';
import { FontScaleText } from '../text';

interface CentredNoticeProps {
  icon: IconName;
  tone?: ToneName;
  title: string;
  body: string;
  /**
   * Drawn last, below the body, and centred by the column itself, so a button passed here needs no
   * alignment of its own.
   */
  children?: ReactNode;
}

/** Stands in place of a list that has nothing to show. */
export function CentredNotice({ icon, tone = 'ink', title, body, children }: CentredNoticeProps) {
  return (
    <View style={styles.notice}>
      <IconBadge ion={icon} size={64} tone={tone} />
      <FontScaleText style={[type.heading, type.centred]}>{title}</FontScaleText>
      <FontScaleText style={[type.muted, type.centred]}>{body}</FontScaleText>
      {children}
    </View>
  );
}

export function BusyNotice({ text }: { text: string }) {
  return (
    <View style={styles.notice}>
      <ActivityIndicator color={GN_ACCENTS.lime} size="large" />
      <FontScaleText style={[type.muted, type.centred]}>{text}</FontScaleText>
    </View>
  );
}

const styles = StyleSheet.create({
  notice: { alignItems: 'center', gap: 12, paddingVertical: 56, paddingHorizontal: 16 },
});
