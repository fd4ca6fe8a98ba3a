/*
 * Offers the help rows of the profile page and the sheet with direct support contacts. Rows that
 * leave the app build a mail, phone or web address at the moment of the press and hand it to the
 * platform's link opener. The help rows report a failed opening in an alert, while the sheet's
 * rows stay silent, since they already display the number and the address.
 */
import { View } from 'react-native';
import { links } from '#platform/links';
import { openScreen } from '@/components/openScreen';
import { type } from '@/components/pageStyles';
import { SectionLabel } from '@/components/SectionLabel';
import { CopyText } from '@/components/text';
import { WorkerSheet } from '@/components/WorkerSheet';
import { getPrivacyPolicyUrl } from '@/config/productWeb';
import { supportEmail, supportPhone } from '@/config/supportContact';
import { useMobileCopy } from '@/i18n';
import { alertService } from '@/services/feedback/alertService';
import { MenuCard, MenuRow } from './Menu';

const supportMail = () => `mailto:${supportEmail()}`;
/**
 * Drops everything except digits and plus signs, so a number kept in readable form such as '0700
 * 000-000' becomes 'tel:0700000000'.
 */
const supportCall = () => `tel:${supportPhone().replace(/[^+\d]/g, '')}`;

/**
 * The catch turns a rejection into nothing, so a phone without a mail or call app causes no
 * unhandled rejection.
 */
const openQuietly = (url: string) => void links.open(url).catch(() => undefined);

/**
 * Press handlers drop the returned promise, so link failures have to be dealt with in here. A
 * canOpen answer of false and a rejection from either call lead to different messages.
 */
async function openOrSayWhyNot(url: string): Promise<void> {
  // The result of show is discarded, so nothing here waits for the alert to be dismissed.
  const fail = (message: string) => void alertService.show({ title: 'Eroare', message });
  try {
    if (await links.canOpen(url)) await links.open(url);
    else fail('Nu se poate deschide acest link');
  } catch {
    fail('A aparut o eroare la deschiderea linkului');
  }
}

/**
 * The support row only reports the press; the parent decides which sheet is visible.
 */
export function HelpSection({ onOpenSupport }: { onOpenSupport: () => void }) {
  const { copy } = useMobileCopy();
  return (
    <View>
      <SectionLabel title={copy('AJUTOR')} />
      <MenuCard>
        <MenuRow icon="help-circle-outline" title="Suport" onPress={onOpenSupport} />
        <MenuRow icon="mail-outline" title="Feedback" onPress={() => openOrSayWhyNot(supportMail())} />
        <MenuRow
          icon="shield-outline"
          title="Politica de confidențialitate"
          onPress={() => openOrSayWhyNot(getPrivacyPolicyUrl())}
        />
        <MenuRow icon="document-text-outline" title="Termeni și Condiții" isLast onPress={() => openScreen('/terms')} />
      </MenuCard>
    </View>
  );
}

/**
 * Visibility belongs to the parent, and neither contact row calls onClose, so the sheet does not
 * close itself after a press.
 */
export function SupportSheet({ visible, onClose }: { visible: boolean; onClose: () => void }) {
  const { copy } = useMobileCopy();
  return (
    <WorkerSheet dark scrollable visible={visible} title={copy('Suport')} onClose={onClose}>
      <CopyText style={type.muted}>
        Ai o problemă sau o întrebare? Tavrel îți răspunde direct — fără roboți, fără cozi de așteptare.
      </CopyText>
      <MenuRow icon="call-outline" title="Sună" detail={supportPhone()} onPress={() => openQuietly(supportCall())} />
      <MenuRow
        icon="mail-outline"
        title="Scrie email"
        detail={supportEmail()}
        isLast
        onPress={() => openQuietly(supportMail())}
      />
    </WorkerSheet>
  );
}
