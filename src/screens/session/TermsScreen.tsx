/*
 * Shows the terms as a short summary followed by sections that fold open and shut. The sections
 * come from getSections, and the expanded state holds their places in that list. A press on a
 * Disclosure goes through toggle, which changes those places and so redraws the page; several
 * sections can be open together.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { haptics } from '#platform/haptics';
import { CompanyName } from '@/components/CompanyName';
import { ErrorBoundary } from '@/components/ErrorBoundary';
import { goBack } from '@/components/goBack';
import { Icon } from '@/components/Icon';
import { Page } from '@/components/Page';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { Disclosure } from './Disclosure';
import { getSections } from './termsSections';

/** What is collected is what most workers look for. */
const OPEN_AT_FIRST = 1;

/**
 * The content is a component of its own because an error boundary catches only what is thrown
 * below it, so the hooks have to run inside.
 */
export function TermsScreen() {
  return (
    <ErrorBoundary>
      <TermsScreenContent />
    </ErrorBoundary>
  );
}

function TermsScreenContent() {
  const { copy } = useMobileCopy();
  // Places count from 0, so the start value [1] opens the second section. Whoever reorders
  // getSections also changes which section that is.
  const [expanded, setExpanded] = useState<readonly number[]>([OPEN_AT_FIRST]);

  const toggle = (place: number) => {
    haptics.impact('light');
    // Works from the latest places, so two quick presses both count: from [1] a press on 3 gives
    // [1, 3], and a press on 1 then gives [3]. It has to build a new array, since React skips the
    // redraw when it is given the same one.
    setExpanded((places) => (places.includes(place) ? places.filter((other) => other !== place) : [...places, place]));
  };

  // Sections are keyed by title, so titles have to differ from one another, while being open goes
  // by place.
  return (
    <Page
      title={copy('Termeni')}
      onBack={() => {
        haptics.impact('light');
        goBack();
      }}
      action={<Icon name="document-text-outline" size={24} color={INK_SURFACES.textMuted} />}
    >
      <View style={[layout.card, styles.summary]}>
        <View style={layout.row}>
          <Icon name="shield-checkmark" size={26} color={GN_ACCENTS.lime} />
          <FontScaleText style={type.kicker}>{copy('PE SCURT')}</FontScaleText>
        </View>
        <FontScaleText style={type.body}>
          {copy('Aplicația te ajută să ai orele trecute corect, fără să le ții tu minte.')}{' '}
          <FontScaleText style={styles.bold}>{copy('GPS-ul ajută la verificarea prezenței la muncă')}</FontScaleText>
          {copy(', în programul și după regulile firmei. Mai jos găsești totul, pe înțelesul tău.')}
        </FontScaleText>
      </View>
      <FontScaleText style={type.small}>{copy('Text actualizat · 11 oct 2026 · revizia 2.1')}</FontScaleText>
      <FontScaleText style={[type.kicker, styles.capitals]}>{copy('Pe larg — apasă ce te interesează')}</FontScaleText>
      {getSections().map(({ icon, title, body }, place) => (
        <Disclosure
          key={title}
          icon={icon}
          title={title}
          isOpen={expanded.includes(place)}
          onToggle={() => toggle(place)}
        >
          {body}
        </Disclosure>
      ))}
      <View style={styles.footer}>
        <FontScaleText style={[type.muted, type.centred]}>
          {copy('Folosind aplicația')} <CompanyName />
          {copy(', confirmi că ai citit și accepți acești termeni.')}
          {`\n${copy('Pentru drepturile tale, întreabă responsabilul firmei.')}`}
        </FontScaleText>
        <FontScaleText style={[type.kicker, type.centred]}>{copy('REVIZIA TEXTULUI 2.1')}</FontScaleText>
      </View>
    </Page>
  );
}

const styles = StyleSheet.create({
  summary: { gap: 10 },
  bold: { fontFamily: FONTS.bold, fontWeight: '700' },
  capitals: { textTransform: 'uppercase', marginTop: 8 },
  footer: { gap: 12, marginTop: 20 },
});
