/*
 * Shows whether location consent is granted and lets the worker withdraw it in two steps: the
 * button on the card only asks, and the danger button in the sheet carries it out. Card and sheet
 * work from one withdrawal state, which the card obtains and hands down. Success is told on the
 * card, while an error is told inside the sheet, beside the button that tries again.
 */
import { StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { Heading } from '@/components/Heading';
import { layout, type } from '@/components/pageStyles';
import { CopyText } from '@/components/text';
import { WorkerSheet } from '@/components/WorkerSheet';
import { useMobileCopy } from '@/i18n';
import { TONES } from '@/theme/ink';
import { type ConsentWithdrawal, useConsentWithdrawal } from './useConsentWithdrawal';

export function ConsentCard() {
  const { copy } = useMobileCopy();
  // Taken once here and passed to the sheet, so both show the same busy flag and outcome.
  const consent = useConsentWithdrawal();
  // isKnown is tested before isGranted, so a state that is not available yet is not told as
  // 'Neacordat'. The ask button needs granted consent and no run in progress, so it is disabled
  // once consent is gone.
  const { isKnown, isGranted, isBusy } = consent;
  return (
    <View style={[layout.card, styles.stack]}>
      <Heading text={copy('Acordul pentru locație')} />
      <CopyText accessibilityLiveRegion="polite" style={[type.strong, isGranted && styles.good]}>
        {isKnown ? (isGranted ? 'Acordat' : 'Neacordat') : 'Starea acordului nu este încă disponibilă'}
      </CopyText>
      <CopyText style={type.small}>
        Acordul nu confirmă că GPS-ul funcționează. Verifică permisiunile și starea locației în Pontaj.
      </CopyText>
      <Button
        variant="secondary"
        label={copy('Retrage consimțământul')}
        aria-busy={isBusy}
        isDisabled={!isGranted || isBusy}
        onPress={consent.ask}
      />
      {consent.outcome === 'success' && (
        <CopyText accessibilityLiveRegion="polite" style={[type.body, styles.good]}>
          Acordul a fost retras pe acest telefon. Pontajele existente se păstrează. Verifică starea locației în Pontaj.
        </CopyText>
      )}
      <WithdrawalSheet consent={consent} />
    </View>
  );
}

function WithdrawalSheet({ consent }: { consent: ConsentWithdrawal }) {
  const { copy } = useMobileCopy();
  // The cancel button is disabled during a run, but the sheet's own close control still calls
  // cancel, so cancel has to cope with being called while busy.
  const { isBusy, cancel } = consent;
  return (
    <WorkerSheet dark scrollable visible={consent.isAsking} title={copy('Retrage consimțământul')} onClose={cancel}>
      <View style={styles.stack}>
        <CopyText style={type.body}>
          Ceri oprirea urmăririi locației pe acest telefon. O tură deschisă nu se închide automat, iar pontajele
          existente se păstrează.
        </CopyText>
        <CopyText style={type.muted}>
          Opțiunile de pontaj disponibile depind de regulile firmei. Le găsești în Pontaj.
        </CopyText>
        {consent.outcome === 'error' && (
          <CopyText accessibilityRole="alert" style={[type.warning, styles.failed]}>
            Acordul nu a putut fi retras. Încearcă din nou.
          </CopyText>
        )}
        <Button
          variant="danger"
          label={copy(isBusy ? 'Se retrage…' : 'Retrage acordul')}
          isBusy={isBusy}
          onPress={consent.withdraw}
        />
        <Button variant="ghost" label={copy('Anulează')} isDisabled={isBusy} onPress={cancel} />
      </View>
    </WorkerSheet>
  );
}

const styles = StyleSheet.create({
  stack: { gap: 12 },
  good: { color: TONES.green.base },
  failed: { color: TONES.red.base },
});
