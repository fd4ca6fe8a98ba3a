/*
 * Builds the page that shows the application's components section by section, from colours and
 * lettering to rewards. The sections take no props and keep their sample state to themselves, so
 * pressing a button in one does not alter the state of another. The two providers wrap the whole
 * page because pieces in any section may read their contexts. Language is the exception to the
 * local state: the switch in the header changes it through the application's own i18n module.
 */
import { useState } from 'react';
// biome-ignore lint/style/noRestrictedImports: the pieces ask for the edges of the screen, as in the application.
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { Accordion, AccordionItem } from '@/components/Accordion';
import { AnimatedCounter } from '@/components/AnimatedCounter';
import { AuroraIdentity, AuroraRule, AuroraSurface } from '@/components/Aurora';
import { Button } from '@/components/Button';
import { ConfirmationSeal } from '@/components/ConfirmationSeal';
import { ConfirmDialog } from '@/components/ConfirmDialog';
import { ErrorBoundary } from '@/components/ErrorBoundary';
import { InkGlow } from '@/components/InkGlow';
import {
  InitialsAvatar,
  ListRow,
  WorkerListEmpty,
  WorkerListFilters,
  WorkerListHeader,
  WorkerSearchField,
} from '@/components/list';
import { Modal } from '@/components/Modal';
import { ShimmerCard, ShimmerListItem } from '@/components/ShimmerLoader';
import { SuccessOverlay } from '@/components/SuccessOverlay';
import { TextField } from '@/components/TextField';
import { ToastContainer } from '@/components/Toast';
import { FontScaleText } from '@/components/text';
import { Badge } from '@/components/unused/classic/Badge';
import { Button as ClassicButton } from '@/components/unused/classic/Button';
import { Card } from '@/components/unused/classic/Card';
import { Input } from '@/components/unused/classic/Input';
import { SoftCard } from '@/components/unused/classic/SoftCard';
import { WorkerSheet } from '@/components/WorkerSheet';
import { LiquidMotionProvider } from '@/hooks/liquidMotion';
import { useAppFonts } from '@/hooks/useAppFonts';
import { changeLanguage, useMobileCopy } from '@/i18n';
import type { ToastMessage, ToastType } from '@/services/feedback/toastService';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES, TONES } from '@/theme/ink';
import { AttendancePieces } from './AttendancePieces';
import { EngagementPieces } from './EngagementPieces';
import { RestingPieces } from './RestingPieces';
import { Line, row, Section, text } from './Section';

/** Every piece of which screens are made, on one page. */
export function Kit() {
  // The result is not used, so the page renders at once instead of waiting for the fonts.
  useAppFonts();
  return (
    <SafeAreaProvider>
      <LiquidMotionProvider>
        <main style={{ maxWidth: 480, margin: '0 auto', padding: '0 0 80px' }}>
          <WorkerListHeader
            action={<LanguageSwitch />}
            onBack={() => scrollTo({ top: 0 })}
            subtitle="Tot ce folosesc ecranele, într-un singur loc"
            title="Piesele ecranelor"
          />
          <Texts />
          <Buttons />
          <Fields />
          <AttendancePieces />
          <Lists />
          <Surfaces />
          <Notices />
          <Windows />
          <Failures />
          <Loading />
          <Classic />
          <RestingPieces />
          <EngagementPieces />
        </main>
      </LiquidMotionProvider>
    </SafeAreaProvider>
  );
}

/**
 * The label names the language a press leads to, not the one in use: with 'ro' active the button
 * reads EN.
 */
function LanguageSwitch() {
  const { language } = useMobileCopy();
  // Whatever is not 'ro' leads back to 'ro', so the switch moves between two languages only.
  const other = language === 'ro' ? 'en' : 'ro';
  return <Button size="sm" variant="outline" label={other.toUpperCase()} onPress={() => void changeLanguage(other)} />;
}

/**
 * Mixes Romanian letters such as ș, ț and ă with digits, a dash and a middle dot, so a font family
 * that lacks one of them gives itself away. The loading button among the older pieces uses it as
 * well.
 */
const SAMPLE = 'Șantier Nord · 7:00–15:30, țeavă și șapă';

function Texts() {
  // Object keys serve as React key and tooltip of each swatch. The two accents are added after the
  // spread, so they would win over surfaces of the same name.
  const swatches = { ...INK_SURFACES, lime: GN_ACCENTS.lime, steel: GN_ACCENTS.steel };
  return (
    <Section id="texts" title="Culori și litere">
      <div style={row}>
        {Object.entries(swatches).map(([name, color]) => (
          <div
            key={name}
            title={name}
            style={{
              width: 44,
              height: 44,
              borderRadius: 12,
              background: color,
              border: `1px solid ${GN_ACCENTS.line}`,
            }}
          />
        ))}
      </div>
      <div style={row}>
        {Object.entries(TONES).map(([name, { tint, onTint }]) => (
          <div key={name} style={{ background: tint, borderRadius: 10, padding: '6px 12px' }}>
            <FontScaleText style={{ color: onTint, fontFamily: FONTS.medium, fontSize: 14 }}>{name}</FontScaleText>
          </div>
        ))}
      </div>
      {Object.entries(FONTS).map(([name, fontFamily]) => (
        <FontScaleText key={name} style={{ ...text, fontFamily }}>
          {SAMPLE}
        </FontScaleText>
      ))}
    </Section>
  );
}

/**
 * Compares looks only: no button here has a press handler. The last label is long on purpose of
 * its own text, which says that it wraps and is not cut.
 */
function Buttons() {
  return (
    <Section id="buttons" title="Butoane">
      <Button label="Trimite cererea" />
      <Button variant="secondary" label="Vezi detaliile" />
      <Button variant="outline" label="Alege altă zi" />
      <Button variant="ghost" label="Anulează" />
      <Button variant="danger" label="Renunță la ciornă" />
      <Button isDisabled label="Se trimite…" />
      <Button label="Un buton cu un text lung, care trece pe rândul următor și nu se taie" />
    </Section>
  );
}

function Fields() {
  // The note and the query are controlled: what is typed comes back through the setter and is
  // handed down again as the value. The other two fields get only a starting value, and this
  // component never learns what they hold.
  const [note, setNote] = useState('');
  const [query, setQuery] = useState('');
  return (
    <Section id="fields" title="Câmpuri">
      <TextField label="Motiv" description="Îl vede doar responsabilul tău." value={note} onChangeText={setNote} />
      <TextField isRequired label="Ore lucrate" error="Scrie orele cu cifre." defaultValue="opt" />
      <TextField isDisabled label="Șantier" defaultValue="Șantier Nord" />
      <WorkerSearchField placeholder="Caută un loc de muncă" value={query} onChangeText={setQuery} />
    </Section>
  );
}

/**
 * Without the const assertion the keys would widen to string and no longer fit the union that the
 * selection in Lists is typed with.
 */
const filters = [
  { key: 'all', label: 'Toate' },
  { key: 'today', label: 'Azi' },
  { key: 'tomorrow', label: 'Mâine' },
] as const;

function Lists() {
  // Only the filter bar reads the selection; the rows below are fixed and are not filtered by it.
  const [selected, setSelected] = useState<'all' | 'today' | 'tomorrow'>('all');
  return (
    <Section id="lists" title="Liste">
      <WorkerListFilters items={filters} selected={selected} onSelect={setSelected} />
      <AuroraSurface style={{ paddingHorizontal: 18 }}>
        <ListRow dark ion="notifications-outline" title="Notificări" onPress={() => undefined} />
        <ListRow dark ion="language-outline" title="Limbă" detail="Română" onPress={() => undefined} />
        <ListRow
          dark
          ion="map-outline"
          title="Hărți fără internet"
          detail="Șantier Nord e salvat pe telefon, ultima dată ieri."
          detailPlacement="below"
          onPress={() => undefined}
        />
        <ListRow isLast ion="time-outline" tone="amber" title="Ore luna asta" detail="168 h" />
      </AuroraSurface>
      <div style={row}>
        <InitialsAvatar name="Andrei Popa" size={78} ringProgress={0.62} />
        <InitialsAvatar name="Dulgher" size={56} />
        <InitialsAvatar name="Ion Șerban" size={56} ring />
        <AuroraIdentity name="Maria Țurcanu" />
      </div>
      <WorkerListEmpty
        icon="business-outline"
        title="Niciun loc de muncă azi"
        body="Când responsabilul îți dă unul, apare aici."
        actionLabel="Vezi săptămâna"
        onAction={() => undefined}
      />
    </Section>
  );
}

function Surfaces() {
  // Steps of a half are exact in binary, so repeated presses gather no rounding error, and one
  // decimal is enough to show them: 7.5 goes to 8.0 and back to 7.5. The counter gets a colour for
  // each direction, which is why there is a button for both.
  const [hours, setHours] = useState(7.5);
  return (
    <Section id="surfaces" title="Suprafețe">
      <AuroraSurface style={{ padding: 22, overflow: 'hidden' }}>
        <InkGlow breathe color={GN_ACCENTS.steel} intensity={0.14} />
        <Line quiet says="Azi, pe Șantier Nord" />
        <AnimatedCounter
          flashOnChange
          decimals={1}
          increaseColor={TONES.green.base}
          decreaseColor={TONES.amber.base}
          style={{ color: INK_SURFACES.text, fontSize: 44, lineHeight: 56 }}
          suffix=" h"
          value={hours}
        />
      </AuroraSurface>
      <AuroraRule />
      <div style={row}>
        <Button size="sm" variant="secondary" label="+ 0,5 h" onPress={() => setHours(hours + 0.5)} />
        <Button size="sm" variant="secondary" label="− 0,5 h" onPress={() => setHours(hours - 0.5)} />
      </div>
    </Section>
  );
}

/**
 * Typed as a Record over ToastType, so a new type without a sample here fails to compile. The id
 * and the type are left out because the press handler adds them. The buttons in Notices are made
 * from these keys, so an entry added here gets its button without further work.
 */
const notices: Record<ToastType, Omit<ToastMessage, 'id' | 'type'>> = {
  success: { message: 'Cererea a fost trimisă', description: 'Responsabilul îți răspunde aici.' },
  error: { message: 'Poza nu s-a salvat', description: 'Mai încearcă o dată.' },
  warning: { message: 'Bateria e pe terminate' },
  info: { message: 'Ești fără internet', duration: 0, action: { label: 'Detalii', onPress: () => undefined } },
  achievement: { message: 'O lună fără întârzieri' },
  levelup: { message: 'Nivelul 4' },
};

function Notices() {
  // Oldest first. The button handler appends at the end and trims from the front.
  const [toasts, setToasts] = useState<readonly ToastMessage[]>([]);
  // Counts every toast ever added and serves only to make ids. The length of the list would not
  // do, since it stops at three and shrinks on dismissal, so ids would repeat.
  const [count, setCount] = useState(0);
  // Filters the list current at the time of the call, not the one from the render that made this
  // function, so a late dismissal does not bring back or drop other toasts. An unknown id changes
  // nothing.
  const dismiss = (id: string) => setToasts((shown) => shown.filter((toast) => toast.id !== id));
  return (
    <Section id="notices" title="Anunțuri scurte">
      <div style={row}>
        {(Object.keys(notices) as ToastType[]).map((type) => (
          <Button
            key={type}
            size="sm"
            variant="secondary"
            label={type}
            onPress={() => {
              // The new count takes effect with the next render, so the id on the following line
              // still uses the old one: the first toast is toast-0.
              setCount(count + 1);
              // Keeps the last three: with toast-0, toast-1 and toast-2 on show, the next press
              // leaves toast-1, toast-2 and toast-3.
              setToasts([...toasts, { id: `toast-${count}`, type, ...notices[type] }].slice(-3));
            }}
          />
        ))}
      </div>
      <div style={{ position: 'fixed', zIndex: 10, top: 0, right: 0, left: 0, height: 0 }}>
        <ToastContainer toasts={toasts} onDismiss={dismiss} />
      </div>
    </Section>
  );
}

/**
 * Names the one window that is open, with null for none. 'check-in' and 'achievement' share a
 * single overlay, which picks its type from this value.
 */
type OpenWindow = 'question' | 'sheet' | 'form' | 'modal' | 'check-in' | 'achievement' | null;

function Windows() {
  const [open, setOpen] = useState<OpenWindow>(null);
  // Kept apart from the open window because the question can also be raised by closing the form.
  // The form then has to stay open beneath it, which a single value could not express.
  const [isAsking, setAsking] = useState(false);
  const close = () => setOpen(null);
  // Called as a plain function and not used as a component. A component defined in here would have
  // a new identity on each render, and React would mount its buttons afresh.
  const opener = (name: OpenWindow, label: string) => (
    <Button variant="secondary" label={label} onPress={() => setOpen(name)} />
  );
  return (
    <Section id="windows" title="Ferestre">
      {opener('question', 'Întrebare')}
      {opener('sheet', 'Foaie')}
      {opener('form', 'Foaie cu formular')}
      {opener('modal', 'Fereastră mare')}
      {opener('check-in', 'Confirmare')}
      {opener('achievement', 'Realizare')}
      <ConfirmDialog
        destructive
        visible={open === 'question' || isAsking}
        title="Renunți la cerere?"
        message="Ce ai scris până acum nu se păstrează."
        confirmLabel="Renunță"
        onConfirm={close}
        onClose={() => {
          // Two cases meet here. Raised by the form, the question goes away while the open window
          // is still 'form', so the form remains. Opened by its own button, it is itself the open
          // window, so that value has to be cleared too or the dialog would stay visible.
          setAsking(false);
          if (open === 'question') close();
        }}
      />
      <WorkerSheet visible={open === 'sheet'} title="Ziua de ieri" onClose={close}>
        <ListRow dark ion="log-in-outline" title="Sosire" detail="07:02" />
        <ListRow dark ion="log-out-outline" title="Plecare" detail="15:34" />
        <ListRow dark isLast ion="time-outline" title="Ore lucrate" detail="8 h 02 min" />
      </WorkerSheet>
      <WorkerSheet scrollable visible={open === 'form'} title="Cerere de concediu" onClose={() => setAsking(true)}>
        <div style={{ display: 'grid', gap: 18 }}>
          {['Prima zi', 'Ultima zi', 'Motiv', 'Telefon', 'Înlocuitor', 'Observații'].map((label) => (
            <TextField key={label} label={label} />
          ))}
          <Button label="Trimite cererea" onPress={close} />
        </div>
      </WorkerSheet>
      <LargeWindow isOpen={open === 'modal'} onClose={close} />
      <SuccessOverlay
        visible={open === 'check-in' || open === 'achievement'}
        type={open === 'achievement' ? 'achievement' : 'check-in'}
        subtitle="Șantier Nord · 07:02"
        onDismiss={close}
      />
      <ConfirmationSeal />
    </Section>
  );
}

/**
 * Stays mounted while the window is closed, because Windows renders it regardless and passes only
 * a flag. The page therefore outlives closing: after moving on to 'address', the window opens
 * there again.
 */
function LargeWindow(props: { isOpen: boolean; onClose: () => void }) {
  // Decides the content and is also passed to the Modal, which can tell by it that the page has
  // changed. The first page holds a block 1200 high, so there is something to scroll before the
  // button.
  const [page, setPage] = useState('rules');
  return (
    <Modal {...props} size="xl" title="Șantier Nord" page={page}>
      <div style={{ padding: 20 }}>
        {page === 'rules' ? (
          <>
            <div style={{ height: 1200 }}>
              <Line says="Regulile șantierului" />
            </div>
            <Button label="Mai departe" onPress={() => setPage('address')} />
          </>
        ) : (
          <Line says="Str. Fabricii 12, Cluj-Napoca" />
        )}
      </div>
    </Modal>
  );
}

/**
 * Throws while rendering, not in a press handler, because React error boundaries catch only what
 * is thrown during rendering and the lifecycle of their children.
 */
function Fragile({ thrown }: { thrown: unknown }) {
  // Only undefined means that all is well. A plain truthiness test would let null through, and
  // null is one of the values the buttons throw.
  if (thrown !== undefined) throw thrown;
  return <Line quiet says="Conținutul e întreg." />;
}

function Failures() {
  // Starts as undefined, so the content is whole at first. Setting it back to undefined makes the
  // child harmless again, but when to try rendering it is up to the boundary above it.
  const [thrown, setThrown] = useState<unknown>();
  return (
    <Section id="failures" title="Când ceva se strică">
      <div style={row}>
        <Button size="sm" variant="secondary" label="Rețea" onPress={() => setThrown(new Error('Network timeout'))} />
        <Button size="sm" variant="secondary" label="null" onPress={() => setThrown(null)} />
        <Button size="sm" variant="secondary" label="Repară" onPress={() => setThrown(undefined)} />
      </div>
      <ErrorBoundary showDetails>
        <Fragile thrown={thrown} />
      </ErrorBoundary>
    </Section>
  );
}

function Loading() {
  return (
    <Section id="loading" title="Cât se încarcă">
      <ShimmerCard />
      <ShimmerListItem />
    </Section>
  );
}

/**
 * Each variant is its own label and key, so a look on the page can be traced to the name that asks
 * for it. The lists are const so that the names fit the variant props.
 */
function Classic() {
  return (
    <Section id="classic" title="Piesele mai vechi">
      {(['primary', 'accent', 'secondary', 'outline', 'ghost', 'danger', 'pill'] as const).map((variant) => (
        <ClassicButton key={variant} variant={variant}>
          {variant}
        </ClassicButton>
      ))}
      <ClassicButton loading>{SAMPLE}</ClassicButton>
      <Input required label="Parolă" secureTextEntry hint="Cel puțin opt semne" />
      <div style={row}>
        {(['default', 'success', 'warning', 'error', 'info', 'accent'] as const).map((variant) => (
          <Badge key={variant} variant={variant}>
            {variant}
          </Badge>
        ))}
      </div>
      <Card variant="dark" decorativeBackground="blue" onPress={() => undefined}>
        <Line says="O suprafață care se apasă" />
      </Card>
      <SoftCard delay={200}>
        <Line says="O suprafață care apare lin" />
      </SoftCard>
      <Accordion>
        <AccordionItem title="Ce face aplicația">
          <Line quiet says="Ține minte când vii și când pleci." />
        </AccordionItem>
        <AccordionItem title="Ce vede firma">
          <Line quiet says="Doar locul de muncă și orele." />
        </AccordionItem>
      </Accordion>
    </Section>
  );
}
