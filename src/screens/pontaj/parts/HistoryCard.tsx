/*
 * Shows a card while the attendance history can't be used yet: a spinner while it is being read,
 * or, once `history.state` is 'error', another heading and a button that calls
 * `history.refresh()`. The card keeps no state of its own, so the change from button back to
 * spinner depends wholly on `history.state`.
 */
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS } from '@/theme/ink';
import type { PontajScreenState } from '../state/usePontajScreen';

/** Until the phone's own record is read, nobody knows whether a shift is open: neither start nor stop is offered. */
export function HistoryCard({ screen: { history } }: { screen: PontajScreenState }) {
  const { copy } = useMobileCopy();
  return (
    <View style={[layout.card, styles.card]}>
      <FontScaleText accessibilityRole="header" style={[type.kicker, type.centred]}>
        {copy(history.state === 'error' ? 'PONTAJ INDISPONIBIL' : 'VERIFICĂM PONTAJUL')}
      </FontScaleText>
      {history.state === 'error' ? (
        <Button
          accessibilityLabel={copy('Reîncearcă citirea pontajului de pe telefon')}
          label={copy('Reîncearcă')}
          onPress={() => void history.refresh()}
        />
      ) : (
        <ActivityIndicator color={GN_ACCENTS.steel} />
      )}
    </View>
  );
}

const styles = StyleSheet.create({ card: { gap: 16 } });
