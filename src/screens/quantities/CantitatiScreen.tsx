/*
 * Draws the page where a site chief picks a site, finds a line of its deviz and records a
 * quantity. One `useQuantities` call owns the state, and its result travels down as `screen`, so
 * the components here keep no state of their own and act by calling back into it. Whether
 * `assessment` is set decides between search and entry form, and also where the notice and the
 * refused rows appear. Lines are drawn only once a site is chosen.
 */
import { type ReactNode, useRef } from 'react';
import { ActivityIndicator, type ScrollView, View } from 'react-native';
import { Banner, Choices, fieldLayout } from '@/components/fieldWork/pieces';
import { materialSheetStyles } from '@/components/materials/materialSheetStyles';
import { Page } from '@/components/Page';
import { layout, type } from '@/components/pageStyles';
import { SectionLabel } from '@/components/SectionLabel';
import { TextLink } from '@/components/TextLink';
import { CopyText, FontScaleText } from '@/components/text';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { useMobileCopy } from '@/i18n';
import { CHIEFS_ONLY, dayWords, quantityWords, waitingOnPhoneWords } from '@/services/worksiteQuantities/quantityRules';
import type { QuantityEntry } from '@/services/worksiteQuantities/quantityRuntime';
import { useAuthStore } from '@/store/authStore';
import { GN_ACCENTS } from '@/theme/ink';
import { formatWorkerDate } from '@/utils/workerDate';
import { EntryCard } from './EntryCard';
import { PhoneRow } from './PhoneRow';
import { SearchCard } from './SearchCard';
import { type Notice, type QuantitiesState, useQuantities } from './useQuantities';

/**
 * Keyed by each `sitesState` other than 'ready', which takes the `Choices` branch even with an
 * empty list. A new state in the hook needs a sentence here.
 */
const WHY_NO_SITE = {
  loading: 'Se încarcă…',
  offline: 'Nu ești conectat la internet acum.',
  error: 'Nu putem confirma lista acum. Verifică conexiunea și sesiunea contului.',
  empty: 'Nu ești trecut pe niciun șantier.',
};
/**
 * Only the first twelve sites become options, in the order the hook gives them.
 */
const MOST_SITES = 12;
const MOST_OF_MONTH = 10;
/**
 * Refused rows beyond this number are not lost: they stay in the lower list with the others.
 */
const MOST_AHEAD = 3;
/**
 * `as const` keeps '2-digit' a literal type; without it the fields would widen to `string`.
 */
const WHEN = {
  day: '2-digit',
  month: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
} as const;

/** Only a site chief records quantities, and each chief has a screen of his own. */
export function CantitatiScreen() {
  const { copy } = useMobileCopy();
  const { key } = useWorkerSession();
  // With no user the optional chain yields undefined, so the comparison is false and the form
  // stays closed.
  const isChief = useAuthStore(({ user }) => user?.role === 'sef_santier');
  // The session key doubles as the React key, so a change of session mounts a new `Quantities`
  // with fresh hook state. Without it, a draft could carry over from one chief to the next.
  if (key && isChief) return <Quantities key={key} />;
  return (
    <Page title={copy('Cantități')}>
      <CopyText style={type.muted}>{key ? CHIEFS_ONLY : 'Intră în cont pentru a trece cantități.'}</CopyText>
    </Page>
  );
}

function Quantities() {
  const { copy } = useMobileCopy();
  const page = useRef<ScrollView>(null);
  // The callback reads `page.current` when it is called, not during render, so the ref may still
  // be null here; before mount the optional chain makes it do nothing.
  const screen = useQuantities(() => page.current?.scrollTo({ y: 0, animated: false }));
  const { sites, sitesState, site, phoneRows } = screen;
  // Below forty lines nobody would find what was refused.
  const refused = screen.assessment ? [] : phoneRows.filter(({ state }) => state === 'rejected').slice(0, MOST_AHEAD);
  // `includes` compares by reference, which works because `refused` holds the same objects as
  // `phoneRows`. With five rejected and two pending rows, three go above the search and four
  // below; once a line is open, `refused` is empty and all seven go below.
  const others = phoneRows.filter((row) => !refused.includes(row));
  return (
    <Page title={copy('Cantități')} pageRef={page}>
      <QueueBanner screen={screen} />
      <UnreadableBanner screen={screen} />
      {sites.length > 0 || sitesState === 'ready' ? (
        <Choices
          label={copy('Șantierul')}
          options={sites.slice(0, MOST_SITES).map(({ id, name }) => ({
            value: id,
            text: name,
            accessibilityLabel: copy('Șantierul {{name}}', { name }),
          }))}
          chosen={site?.id ?? ''}
          onChoose={screen.chooseSite}
        />
      ) : (
        <>
          <SectionLabel title={copy('Șantierul')} />
          <FontScaleText style={type.muted}>{copy(WHY_NO_SITE[sitesState])}</FontScaleText>
        </>
      )}
      {/* Below the form it is near the button; above the search it is not lost under forty lines. */}
      {!screen.assessment && <NoticeLine notice={screen.notice} />}
      {refused.length > 0 && <PhoneRows rows={refused} screen={screen} />}
      {site && <Lines screen={screen} siteName={site.name} />}
      {screen.assessment && <NoticeLine notice={screen.notice} />}
      {others.length > 0 && (
        <View style={fieldLayout.group}>
          <SectionLabel title={copy('De pe acest telefon')} />
          <PhoneRows rows={others} screen={screen} />
        </View>
      )}
      <Month screen={screen} />
    </Page>
  );
}

/**
 * Serves both the refused group and the general list. `operationKey` identifies a row, so it keeps
 * its component when its neighbours change, and each handler closes over its own row.
 */
function PhoneRows({ rows, screen }: { rows: readonly QuantityEntry[]; screen: QuantitiesState }) {
  return (
    <View style={fieldLayout.card}>
      {rows.map((row) => (
        <PhoneRow
          key={row.operationKey}
          row={row}
          onCorrect={() => screen.correctRefused(row)}
          onDismiss={() => screen.dismissRefused(row)}
        />
      ))}
    </View>
  );
}

function UnreadableBanner({ screen: { isPhoneUnreadable, readRows } }: { screen: QuantitiesState }) {
  const { copy } = useMobileCopy();
  if (!isPhoneUnreadable) return null;
  const text = 'Cantitățile de pe telefon nu pot fi citite acum. Nu le trece din nou.';
  return (
    <Banner icon="phone-portrait-outline" isWarning text={copy(text)}>
      <TextLink label={copy('Încearcă din nou')} onPress={() => void readRows()} />
    </Banner>
  );
}

function QueueBanner({ screen: { phoneRows, stopMessage, drain } }: { screen: QuantitiesState }) {
  const { copy } = useMobileCopy();
  const count = phoneRows.filter(({ state }) => state === 'pending').length;
  // A stop message keeps the banner up even when nothing is pending, and then there is no send
  // link. Rejected rows are not counted: three pending and one rejected give a count of 3.
  if (count === 0 && !stopMessage) return null;
  return (
    <View testID="quantities-queue">
      <Banner
        icon="phone-portrait-outline"
        isWarning
        text={stopMessage ? copy(stopMessage) : copy(waitingOnPhoneWords(count), { count })}
      >
        {count > 0 && <TextLink label={copy('Trimite acum')} onPress={() => void drain(true)} />}
      </Banner>
    </View>
  );
}

/**
 * The order of the early returns matters. Loading comes before the check for absent lines, or the
 * no-signal warning would show during a load. The refused and absent cases must both be gone
 * before `lines.answer` is read.
 */
function Lines({ screen, siteName }: { screen: QuantitiesState; siteName: string }) {
  const { copy, locale } = useMobileCopy();
  const { lines, linesState, assessment } = screen;
  const warning = (text: string) => <FontScaleText style={type.warning}>{text}</FontScaleText>;
  if (linesState === 'loading') {
    return (
      <View style={layout.row}>
        <ActivityIndicator color={GN_ACCENTS.steel} />
        <FontScaleText style={type.muted}>{copy('Se încarcă articolele…')}</FontScaleText>
      </View>
    );
  }
  if (lines?.source === 'refused') return warning(copy(lines.message));
  if (!lines) {
    return warning(
      copy('Fără semnal, iar articolele acestui șantier nu sunt încă pe telefon. Deschide ecranul o dată cu semnal.'),
    );
  }
  // The empty default applies when `versionLabel` is undefined, so the sentences below never print
  // that word.
  const { kind, versionLabel: deviz = '', coverage } = lines.answer;
  if (kind === 'no_deviz') {
    const text = '{{site}} nu are încă un deviz în vigoare. Cantitățile se trec pe articolele lui.';
    return warning(copy(text, { site: siteName }));
  }
  // Any other kind draws nothing, neither search nor form.
  if (kind !== 'ready') return null;
  // Lines read from the phone show when they were fetched, so the chief can judge how old they
  // are.
  const origin =
    lines.source === 'phone'
      ? copy('Fără semnal: articolele de pe {{when}}, din {{deviz}}.', {
          when: formatWorkerDate(lines.fetchedAt, WHEN, locale),
          deviz,
        })
      : copy('Devizul în vigoare: {{deviz}}.', { deviz });
  // The leading space belongs to the remark because it is appended directly to `origin`; a full
  // list adds nothing.
  const remark = coverage === 'partial' ? ` ${copy('Lista e parțială: caută după cod.')}` : '';
  return (
    <View style={fieldLayout.group}>
      <FontScaleText style={type.small}>{origin + remark}</FontScaleText>
      {assessment ? <EntryCard screen={screen} assessment={assessment} /> : <SearchCard screen={screen} />}
    </View>
  );
}

const NOTICE_LOOK = { error: materialSheetStyles.error, warn: type.warning, ok: materialSheetStyles.done };

/**
 * Rendered in one of two places on the page, never both. The polite live region lets a screen
 * reader announce the text without interrupting speech.
 */
function NoticeLine({ notice }: { notice: Notice | null }) {
  const { copy } = useMobileCopy();
  if (!notice) return null;
  const { tone, text } = notice;
  return (
    <FontScaleText accessibilityLiveRegion="polite" style={NOTICE_LOOK[tone]} testID="quantities-notice">
      {copy(text)}
    </FontScaleText>
  );
}

function Month({ screen: { month, choosable } }: { screen: QuantitiesState }) {
  const { copy } = useMobileCopy();
  if (month.length === 0) return null;
  const rows: ReactNode[] = month.slice(0, MOST_OF_MONTH).map((entry) => {
    const { _id, lineCode, quantityDeltaMilli, dayKey, recordedByName } = entry;
    // An entry carries only the line code, so its description and unit come from the lines in
    // `choosable`. If the code is not found there, the code itself becomes the title, `line &&
    // lineCode` drops out through the filter so it isn't printed twice, and the quantity shows
    // without a unit.
    const line = choosable.lines.find((one) => one.lineCode === lineCode);
    const quantity = quantityWords(quantityDeltaMilli, line?.unit ?? '', line?.unitMultiplier);
    return (
      <View key={_id}>
        <FontScaleText style={type.strong}>{line?.description ?? lineCode}</FontScaleText>
        <FontScaleText style={type.small}>
          {[line && lineCode, quantity, copy(dayWords(dayKey)), recordedByName].filter(Boolean).join(' · ')}
        </FontScaleText>
      </View>
    );
  });
  return (
    <View style={fieldLayout.group}>
      <SectionLabel title={copy('Luna aceasta pe șantier')} />
      <View style={fieldLayout.card}>{rows}</View>
    </View>
  );
}
