/*
 * Tells the worker what became of the dispute and offers a way to the list of disputes. The
 * outcome picks icon, colour and text from one table, while the fields of the form supply the
 * problem and day shown beneath. Both buttons close the sheet through the opener's onClose, and
 * the first one also navigates.
 */
import { router } from 'expo-router';
import { StyleSheet } from 'react-native';
import type { DisputeFormState } from '@/hooks/disputes/useDisputeForm';
import { useMobileCopy } from '@/i18n';
import { disputeTypeLabel } from '@/utils/disputeTypeLabel';
import { Button } from '../Button';
import { IconBadge } from '../list';
import { type } from '../pageStyles';
import { CopyText, FontScaleText } from '../text';
import { fullDayText } from './dayText';

/**
 * Indexed directly by the form's outcome, so a new outcome needs an entry here as well as a title
 * in DisputeModal. The const assertion keeps icon and tone as literal types when look is spread
 * into IconBadge.
 */
const OUTCOMES = {
  sent: {
    look: { ion: 'checkmark', tone: 'green' },
    text: 'Contestația a ajuns la cei care îți aprobă pontajul. Îi vezi statusul oricând, la Contestații.',
  },
  kept: {
    look: { ion: 'cloud-upload-outline', tone: 'amber' },
    text: 'Contestația este salvată pe telefon, dar nu avem încă confirmarea serverului. Trimiterea se reia automat. Poți urmări starea la Contestații.',
  },
  refused: {
    look: { ion: 'alert-circle-outline', tone: 'red' },
    text: 'Contestația nu a ajuns la firmă: ceva din ea nu a fost acceptat la trimitere. O găsești la Contestații: corecteaz-o și trimite-o din nou.',
  },
} as const;

export function SuccessStep({ form: { outcome, fields }, onClose }: { form: DisputeFormState; onClose: () => void }) {
  const { copy } = useMobileCopy();
  const { look, text } = OUTCOMES[outcome];
  return (
    <>
      <IconBadge {...look} size={72} style={styles.badge} />
      <CopyText accessibilityLiveRegion="polite" style={[type.body, type.centred]}>
        {text}
      </CopyText>
      <FontScaleText style={[type.muted, type.centred]}>
        {`${copy(disputeTypeLabel(fields.type))} · ${fullDayText(fields.day)}`}
      </FontScaleText>
      <Button
        label={copy('Vezi contestațiile')}
        accessibilityLabel={copy('Vezi statusul contestației')}
        onPress={() => {
          // The opener is told to close before the new page is pushed; navigation alone would not
          // call its onClose.
          onClose();
          router.push('/contestatii');
        }}
      />
      <Button variant="ghost" label={copy('Gata')} accessibilityLabel={copy('Închide')} onPress={onClose} />
    </>
  );
}

const styles = StyleSheet.create({ badge: { alignSelf: 'center', marginTop: 16 } });
