/*
 * Holds what the conversation lists share: the route parameters of the office conversation, a push
 * to the team conversations, a refresh button and the rows' padding.
 */
import { router } from 'expo-router';
import { StyleSheet } from 'react-native';
import { Button, type ButtonProps } from '@/components/Button';
import { useMobileCopy } from '@/i18n';

export const OFFICE_CONVERSATION = { pathname: '/conversatie', params: { view: 'office' } } as const;

export const openTeams = () => router.push('/conversatii-echipe');

/**
 * The caller's props are spread last, so they replace these defaults.
 */
export function RefreshButton(props: ButtonProps) {
  const { copy } = useMobileCopy();
  return (
    <Button
      variant="outline"
      icon="refresh"
      label={copy('Actualizează')}
      accessibilityLabel={copy('Actualizează lista')}
      {...props}
    />
  );
}

export const listLayout = StyleSheet.create({
  rows: { paddingHorizontal: 14, paddingVertical: 4 },
});
