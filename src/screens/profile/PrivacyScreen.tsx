/*
 * Tells the worker where their data is kept, what the company holds and which requests the app
 * does not handle, and lets them withdraw location consent. Most of the page is fixed text laid
 * out as rows; the live parts are the consent card and the notice card, which follow the signed-in
 * session. Reading or confirming the company's notice happens on other screens, which this page
 * only opens.
 */
import { StyleSheet, View } from 'react-native';
import { Heading } from '@/components/Heading';
import { Icon } from '@/components/Icon';
import { ListRow } from '@/components/list';
import { openScreen } from '@/components/openScreen';
import { layout, type } from '@/components/pageStyles';
import { SectionLabel } from '@/components/SectionLabel';
import { TextLink } from '@/components/TextLink';
import { CopyText } from '@/components/text';
import { WorkerErrorBoundary } from '@/components/WorkerErrorBoundary';
import { useMobileCopy } from '@/i18n';
import { useAuthStore } from '@/store/authStore';
import { GN_ACCENTS } from '@/theme/ink';
import { TabPage } from '../tabs/ToolPage';
import { ConsentCard } from './ConsentCard';
import { MenuCard } from './Menu';

/**
 * Facts uses ion as the React key, so an icon may appear only once within a list.
 */
const WHERE_DATA_LIVE = [
  {
    ion: 'phone-portrait-outline',
    title: 'Pe telefon',
    detail: 'Pontaje salvate și operațiuni care așteaptă trimiterea.',
  },
  {
    ion: 'people-outline',
    title: 'La firmă',
    detail:
      'Pontaje primite și dovezi de locație din tură, conform setărilor firmei. Accesul este limitat la persoanele autorizate.',
  },
] as const;

/**
 * These rows carry no press handler: they tell the worker to contact the company and start nothing
 * themselves.
 */
const RIGHTS = [
  {
    ion: 'download-outline',
    title: 'Export complet indisponibil',
    detail: 'Exportul complet nu este disponibil în aplicație. Contactează firma pentru o copie a datelor tale.',
  },
  {
    ion: 'document-text-outline',
    title: 'Cereri noi indisponibile',
    detail: 'Pentru acces, corectare sau ștergere, contactează firma. Acest ecran nu trimite o cerere.',
  },
] as const;

/**
 * The content is a component of its own because an error boundary catches only what is thrown
 * below it. Hooks called directly in here would fail outside its reach.
 */
export function PrivacyScreen() {
  return (
    <WorkerErrorBoundary>
      <PrivacyScreenContent />
    </WorkerErrorBoundary>
  );
}

function PrivacyScreenContent() {
  const { copy } = useMobileCopy();
  return (
    <TabPage title={copy('Confidențialitate')} backIcon="chevron-back">
      <View style={layout.row}>
        <Icon name="shield-checkmark-outline" size={34} color={GN_ACCENTS.steel} />
        <View style={layout.grow}>
          <Heading text={copy('Datele tale, pe scurt')} />
          <CopyText style={type.small}>Salvat pe telefon nu înseamnă primit sau aprobat de firmă.</CopyText>
        </View>
      </View>
      <MenuCard>
        <Facts facts={WHERE_DATA_LIVE} />
        <TextLink
          label={copy('Vezi starea pontajului')}
          iconAfter="arrow-forward"
          onPress={() => openScreen('/(tabs)/pontaj')}
        />
      </MenuCard>
      <ConsentCard />
      <NoticeCard />
      <View>
        <SectionLabel title={copy('Drepturile tale')} />
        <MenuCard>
          <Facts facts={RIGHTS} />
        </MenuCard>
      </View>
    </TabPage>
  );
}

/**
 * Returns the bare rows without a wrapper, so they become direct content of the surrounding card.
 * The parameter names both lists, and a third list would have to be added to that type. Title and
 * detail are both translated here, since ListRow is given finished text.
 */
function Facts({ facts }: { facts: typeof WHERE_DATA_LIVE | typeof RIGHTS }) {
  const { copy } = useMobileCopy();
  return facts.map(({ ion, title, detail }, place) => (
    <ListRow
      key={ion}
      ion={ion}
      title={copy(title)}
      detail={copy(detail)}
      detailPlacement="below"
      isLast={place === facts.length - 1}
    />
  ));
}

function NoticeCard() {
  const { copy } = useMobileCopy();
  // Selecting just the notice keeps other changes in the session from re-rendering this card.
  const notice = useAuthStore((session) => session.workerNotice);
  // No notice at all and a 'legacy' one both leave the card out entirely.
  if (!notice || notice.state === 'legacy') return null;
  // Tests the type and not truthiness, so a missing or null time means unsigned while any number,
  // even 0, means signed.
  const hasSigned = typeof notice.acknowledgedAt === 'number';
  // Kept apart from hasSigned, because each flag controls its own link: one opens the signed
  // document, the other the screen where the notice is read and confirmed.
  const mustSign = notice.state === 'needs_acknowledgment';
  // Used only when nothing shows the notice as confirmed. A state of 'needs_acknowledgment' asks
  // the worker to read it; whatever other state remains is told as not yet published.
  const unsigned = mustSign
    ? 'Firma a publicat informarea despre pontaj. Citește-o și confirm-o.'
    : 'Firma nu a publicat încă informarea despre pontaj.';
  return (
    <View style={[layout.card, styles.notice]}>
      <Heading text={copy('Documentele mele')} />
      <CopyText style={type.muted}>
        {hasSigned || notice.state === 'acknowledged'
          ? 'Informarea despre pontaj de la firmă, confirmată de tine. O poți citi, trimite ori păstra.'
          : unsigned}
      </CopyText>
      {hasSigned && <TextLink label={copy('Deschide informarea')} onPress={() => openScreen('/notice-document')} />}
      {mustSign && <TextLink label={copy('Citește informarea')} onPress={() => openScreen('/tracking-consent')} />}
    </View>
  );
}

const styles = StyleSheet.create({
  notice: { gap: 6 },
});
