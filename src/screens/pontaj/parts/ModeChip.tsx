import type { ReactNode } from 'react';
import type { StyleProp, ViewStyle } from 'react-native';
import { MapChip } from '@/components/pontaj/MapChip';
import { useMobileCopy } from '@/i18n';
import { resolveModeBadge } from '../rules/view';

/** Names every mode but the plain manual one, for which it shows what stands in. */
export function ModeChip(props: {
  mode: string;
  dot: string | ReactNode;
  standIn?: ReactNode;
  style?: StyleProp<ViewStyle>;
}) {
  const { mode, standIn = null, ...chip } = props;
  const { copy } = useMobileCopy();
  const badge = resolveModeBadge(mode);
  if (!badge) return standIn;
  return (
    <MapChip
      {...chip}
      labelTestID={`pontaj-mode-badge-${badge.id}`}
      testID={`pontaj-mode-current-${mode.toLowerCase()}`}
    >
      {copy(badge.label)}
    </MapChip>
  );
}
