import { router } from 'expo-router';
import { StyleSheet } from 'react-native';
import { Button, type ButtonProps } from '@/components/Button';
import { Icon } from '@/components/Icon';
import { useMobileCopy } from '@/i18n';
import { INK_SURFACES } from '@/theme/ink';

export const OFFICE_CONVERSATION = { pathname: '/conversatie', params: { view: 'office' } } as const;

export const openTeams = () => router.push('/conversatii-echipe');

export function RefreshButton(props: ButtonProps) {
  const { copy } = useMobileCopy();
  return (
    <Button variant="outline" label={copy('Actualizează')} accessibilityLabel={copy('Actualizează lista')} {...props}>
      <Icon name="refresh" size={18} color={INK_SURFACES.text} />
    </Button>
  );
}

export const listLayout = StyleSheet.create({
  body: { gap: 16, padding: 20 },
  rows: { paddingHorizontal: 14, paddingVertical: 4 },
  /** Beside the way back: its label wraps instead of running over the edge. */
  action: { flexShrink: 1 },
});
