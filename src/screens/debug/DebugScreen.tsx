/*
 * Draws the diagnostics page for roles that may see it, and a refusal for everyone else. The user
 * comes from the auth store, mayOpenDebugScreen judges his role, and only then is the part mounted
 * that takes the readings. describeDiagnostics turns a reading and the user into sections of ready
 * text, so the drawing code knows nothing of GPS or sync: it maps a key to an icon and a tone to a
 * colour. A new row needs a change in the rules alone.
 */
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { ErrorBoundary } from '@/components/ErrorBoundary';
import { Heading } from '@/components/Heading';
import { Icon, type IconName } from '@/components/Icon';
import { IconControl } from '@/components/IconControl';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useAuthStore } from '@/store/authStore';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { TabPage } from '../tabs/ToolPage';
import { type DebugSection, describeDiagnostics, mayOpenDebugScreen, type SectionTone } from './debugRules';
import { useDebugDiagnostics } from './useDebugDiagnostics';

/**
 * Typed over every section key, so a new section without an icon fails the type check.
 */
const ICONS: Record<DebugSection['key'], IconName> = {
  gps: 'locate-outline',
  collection: 'pulse-outline',
  tracking: 'warning-outline',
  storage: 'server-outline',
  sync: 'git-network-outline',
  auth: 'person-outline',
};

/**
 * Muted comes from the surface colours and the other three from the tones, so the rules can name a
 * tone without knowing the theme.
 */
const COLORS: Record<SectionTone, string> = {
  green: TONES.green.base,
  red: TONES.red.base,
  amber: TONES.amber.base,
  muted: INK_SURFACES.textMuted,
};

/** For whoever looks into a fault on the phone itself. Always in Romanian. */
export function DebugScreen() {
  // The selector watches the user alone: the role is judged again when he is replaced, while other
  // changes in the store cause no redraw.
  const user = useAuthStore((session) => session.user);
  // The key is the user's id, so a change of user mounts Diagnostics afresh and no reading held in
  // its state passes to the next one.
  return (
    <ErrorBoundary>{mayOpenDebugScreen(user?.role) ? <Diagnostics key={user?.id} /> : <AccessRefused />}</ErrorBoundary>
  );
}

/**
 * Stands outside TabPage, so it adds the safe area insets itself. Diagnostics is not mounted in
 * this case, and its hook does not run.
 */
function AccessRefused() {
  const { top, bottom } = useSafeAreaInsets();
  return (
    <View style={[layout.page, layout.centre, styles.refused, { paddingTop: top, paddingBottom: bottom }]}>
      <Icon name="warning-outline" size={48} color={TONES.red.base} />
      <Heading isCentred text="Acces restricționat" />
      <FontScaleText style={[type.muted, type.centred]}>
        Ecranul de diagnostic este disponibil doar pentru administratori și manageri.
      </FontScaleText>
    </View>
  );
}

function Diagnostics() {
  const user = useAuthStore((session) => session.user);
  // The snapshot is passed on as it is, null included, because describeDiagnostics has a fallback
  // for each value.
  const { snapshot, refresh, share, exportBundle } = useDebugDiagnostics();
  return (
    <TabPage
      title="Diagnostic"
      action={
        <View style={styles.actions}>
          <IconControl icon="refresh" accessibilityLabel="Reîmprospătează" onPress={refresh} />
          <IconControl icon="copy-outline" accessibilityLabel="Partajează datele" onPress={share} />
          <IconControl icon="download-outline" accessibilityLabel="Exportă diagnosticul" onPress={exportBundle} />
        </View>
      }
    >
      {describeDiagnostics(snapshot, user).map((section) => (
        <Section key={section.key} section={section} />
      ))}
    </TabPage>
  );
}

/**
 * Rows are keyed by their label, so labels must be unique within a section. Each row is one
 * accessible element, so a screen reader says the label and its value together.
 */
function Section({ section: { key, title, tone, rows } }: { section: DebugSection }) {
  return (
    <View style={layout.card}>
      <View style={layout.row}>
        <Icon name={ICONS[key]} size={18} color={COLORS[tone]} />
        <FontScaleText accessibilityRole="header" style={[type.kicker, styles.sectionTitle]}>
          {title}
        </FontScaleText>
      </View>
      {rows.map(({ label, value, isWarning }) => (
        <View key={label} accessible style={styles.row}>
          <FontScaleText style={[type.small, styles.label]}>{label}</FontScaleText>
          <FontScaleText style={[type.small, styles.value, isWarning && styles.warning]}>{value}</FontScaleText>
        </View>
      ))}
    </View>
  );
}

/**
 * Label and value may both shrink, so a long value wraps inside the row and does not push the
 * label out.
 */
const styles = StyleSheet.create({
  /** Out to the edge: with large letters the title would break. */
  actions: { flexDirection: 'row', marginRight: -12 },
  refused: { gap: 12, paddingHorizontal: 32 },
  sectionTitle: { textTransform: 'uppercase' },
  row: { flexDirection: 'row', justifyContent: 'space-between', gap: 16, paddingTop: 10 },
  label: { flexShrink: 1 },
  value: { flexShrink: 1, color: INK_SURFACES.text, textAlign: 'right' },
  warning: { color: TONES.red.base },
});
