/*
 * Explains a problem that keeps a worker from recording attendance and offers the ways out of it.
 * The type prop picks an entry of problems, which supplies icon, tone, texts and the action that
 * matters first. ErrorState settles title and message, then draws either a compact row with at
 * most a retry, or a full panel whose buttons come from Offers. A button needs both its switch and
 * something to run, so a screen gets no button that leads nowhere. The presets at the end fix a
 * type and turn on the switch that suits it.
 */
import { StyleSheet, View } from 'react-native';
import { haptics, type Impact } from '#platform/haptics';
import { phoneSettings } from '#platform/phoneSettings';
import { type MobileCopy, useMobileCopy } from '@/i18n';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES, TONES } from '@/theme/ink';
import { getInstalledAppName } from '@/utils/notifications/installedAppName';
import { Button } from '../Button';
import { decorative, Icon, type IconName } from '../Icon';
import { Pressable } from '../Pressable';
import { type } from '../pageStyles';
import { FontScaleText } from '../text';

/**
 * Links a problem to the buttons: Offers looks for the offer whose name equals the problem's
 * action and makes it the main one.
 */
type Action = 'settings' | 'retry' | 'manual';

interface Problem {
  icon: IconName;
  /**
   * Drawn over the icon by Well: a slanting line for 'struck', a small exclamation icon for
   * 'alert'.
   */
  mark?: 'struck' | 'alert';
  tone: 'amber' | 'red' | 'blue' | 'neutral';
  title: string;
  /** Composed where it names the work site. */
  message?: string;
  /**
   * Shown in the full panel only. {{app}} in it is filled with the installed app's name.
   */
  hint?: string;
  /** The first thing to do about it, and what its button says. */
  action: Action;
  actionLabel: string;
}

/**
 * The texts are looked up in the worker's language while drawing, not here. "as const" keeps the
 * keys exact, so a new entry becomes a valid type prop by itself, and "satisfies" still checks it
 * against Problem. An entry may leave out its message only if the sentences at the end of
 * messageOf fit it, as they do for outside_geofence.
 */
const problems = {
  gps_off: {
    icon: 'location-outline',
    mark: 'struck',
    tone: 'amber',
    title: 'GPS dezactivat',
    message: 'Activează GPS-ul pentru a te putea ponta. Avem nevoie de locația ta pentru verificare.',
    hint: 'Setări > Locație > Activează',
    action: 'settings',
    actionLabel: 'Deschide setări',
  },
  gps_permission: {
    icon: 'shield-outline',
    mark: 'alert',
    tone: 'red',
    title: 'Permisiune GPS necesară',
    message: 'Aplicația are nevoie de acces la locație pentru pontaj. Te rugăm să permiți accesul în setări.',
    hint: 'Setări > Aplicații > {{app}} > Permisiuni > Locație',
    action: 'settings',
    actionLabel: 'Deschide setări',
  },
  location_unavailable: {
    icon: 'location-outline',
    tone: 'amber',
    title: 'Locație indisponibilă',
    message: 'Nu am putut determina locația. Ieși afară sau mută-te într-un loc cu semnal GPS mai bun.',
    hint: 'Încearcă să ieși din clădire sau să te îndepărtezi de ziduri groase',
    action: 'retry',
    actionLabel: 'Încearcă din nou',
  },
  outside_geofence: {
    icon: 'navigate-outline',
    tone: 'amber',
    title: 'Nu ești la locul de muncă',
    hint: 'Dacă ești sigur că ești la muncă, poți ponta manual.',
    action: 'manual',
    actionLabel: 'Pontează manual',
  },
  network_error: {
    icon: 'wifi-outline',
    mark: 'struck',
    tone: 'blue',
    title: 'Fără conexiune',
    message: 'Nu ai conexiune la internet. Pontajul va fi salvat local și sincronizat când vei avea semnal.',
    hint: 'Poți continua să lucrezi offline',
    action: 'manual',
    actionLabel: 'Continuă offline',
  },
  server_error: {
    icon: 'warning-outline',
    tone: 'red',
    title: 'Nu ne putem conecta acum',
    message: 'Încearcă din nou peste câteva momente. Pontajul tău rămâne salvat pe telefon.',
    hint: 'Dacă tot nu merge, anunță administratorul.',
    action: 'retry',
    actionLabel: 'Încearcă din nou',
  },
  auth_error: {
    icon: 'shield-outline',
    mark: 'alert',
    tone: 'red',
    title: 'Te-ai delogat',
    message: 'Conectează-te din nou ca să continui. Pontajul tău rămâne salvat.',
    action: 'retry',
    actionLabel: 'Conectează-te',
  },
  unknown: {
    icon: 'help-circle-outline',
    tone: 'neutral',
    title: 'Ceva nu a funcționat',
    message: 'A apărut o eroare neașteptată. Te rugăm să încerci din nou sau contactează suportul.',
    action: 'retry',
    actionLabel: 'Încearcă din nou',
  },
} as const satisfies Record<string, Problem>;

interface ErrorStateProps {
  type: keyof typeof problems;
  /** In place of the problem's own title and message; both come looked up already. */
  title?: string;
  message?: string;
  /**
   * On unless switched off, unlike the manual and settings switches, but without onRetry there is
   * still no button.
   */
  showRetry?: boolean;
  onRetry?: () => void;
  showManualFallback?: boolean;
  onManualFallback?: () => void;
  /**
   * Labels the manual button while it is a secondary one. As the main button it carries the
   * problem's actionLabel instead.
   */
  manualFallbackText?: string;
  /**
   * Needs no handler beside it, as opening the settings page is built in.
   */
  showSettings?: boolean;
  /** In place of the problem's first action. */
  actionButton?: { text: string; onPress: () => void };
  /** One row, for cards and lists. */
  compact?: boolean;
  /** Metres to the work site. */
  distanceFromGeofence?: number;
  /**
   * Goes into the composed messages only, so it has no effect where the problem or the caller
   * brings a message.
   */
  projectName?: string;
}

/**
 * The caller's message wins over the problem's own, and the two composed sentences come last. With
 * a distance of 120 and no project the worker reads 'Ești la 120m de locul de muncă' and so on.
 */
function messageOf(
  copy: MobileCopy['copy'],
  { type, message, distanceFromGeofence, projectName }: ErrorStateProps,
): string {
  const problem: Problem = problems[type];
  if (message) return message;
  if (problem.message) return copy(problem.message);
  // 0 is skipped along with a missing distance, so nobody reads that he is 0 metres away.
  if (distanceFromGeofence) {
    return copy('Ești la {{distance}}m de {{project}}. Apropie-te ca să te pontăm automat.', {
      distance: distanceFromGeofence,
      project: projectName || copy('locul de muncă'),
    });
  }
  // The space and the brackets belong to the inserted part: 'Nord' gives 'zona de lucru (Nord).',
  // and without a project no gap is left before the full stop.
  return copy('Nu ești în zona de lucru{{project}}. Apropie-te ca să te pontezi.', {
    project: projectName ? ` (${projectName})` : '',
  });
}

/** Says why attendance cannot go on, and what the worker can do about it. */
export function ErrorState(props: ErrorStateProps) {
  const { copy } = useMobileCopy();
  const { type, title, showRetry = true, onRetry, compact = false } = props;
  // The wider type is needed: some entries have no mark, hint or message, and reading these from
  // the exact type would not compile.
  const problem: Problem = problems[type];
  const shownTitle = title || copy(problem.title);
  const message = messageOf(copy, props);
  // The row has no room for a hint or for several buttons, so actionButton and the manual and
  // settings switches have no effect in it.
  if (compact) {
    return (
      <View style={styles.row}>
        <Well problem={problem} size={44} radius={14} />
        <View style={styles.rowTexts}>
          <FontScaleText style={styles.rowTitle}>{shownTitle}</FontScaleText>
          <FontScaleText numberOfLines={2} style={styles.rowMessage}>
            {message}
          </FontScaleText>
        </View>
        {showRetry && !!onRetry && (
          <Pressable
            accessibilityRole="button"
            accessibilityLabel={copy('Încearcă din nou')}
            onPress={feltAs('medium', onRetry)}
            style={({ pressed }) => [styles.rowRetry, pressed && styles.pressed]}
          >
            <Icon name="refresh" size={20} color={INK_SURFACES.text} />
          </Pressable>
        )}
      </View>
    );
  }
  return (
    <View style={styles.panel}>
      <Well problem={problem} size={88} radius={44} />
      <FontScaleText accessibilityRole="header" style={styles.title}>
        {shownTitle}
      </FontScaleText>
      <FontScaleText style={styles.message}>{message}</FontScaleText>
      {!!problem.hint && (
        <View style={styles.hint}>
          <Icon name="help-circle-outline" size={18} color={INK_SURFACES.textMuted} />
          <FontScaleText style={styles.hintText}>{copy(problem.hint, { app: getInstalledAppName() })}</FontScaleText>
        </View>
      )}
      <Offers {...props} problem={problem} />
    </View>
  );
}

/**
 * Draws one main button and the remaining offers below it, so that no action appears twice.
 */
function Offers({
  problem,
  showRetry = true,
  onRetry,
  showManualFallback = false,
  onManualFallback,
  manualFallbackText = 'Pontaj manual',
  showSettings = false,
  actionButton,
}: ErrorStateProps & { problem: Problem }) {
  const { copy } = useMobileCopy();
  // run is false or undefined where an action is switched off or has no handler. The order here is
  // also the order of the secondary buttons.
  const actions: { name: Action; icon: IconName; label: string; run: (() => void) | false | undefined }[] = [
    { name: 'retry', icon: 'refresh', label: copy('Încearcă din nou'), run: showRetry && onRetry },
    { name: 'manual', icon: 'time-outline', label: manualFallbackText, run: showManualFallback && onManualFallback },
    { name: 'settings', icon: 'settings-outline', label: copy('Setări'), run: showSettings && openSettings },
  ];
  // Drops the offers with nothing to run and wraps the others, so that the phone vibrates on
  // pressing: lightly for settings, more firmly for retry and manual.
  const offered = actions.flatMap(({ run, name, ...action }) => {
    return run ? [{ ...action, name, run: feltAs(name === 'settings' ? 'light' : 'medium', run) }] : [];
  });
  // Undefined when the problem's action is not on offer. For gps_off with a retry but without
  // showSettings there is then no main button, and the retry stands among the secondary ones. A
  // given actionButton takes the main place, but first is still left out below, so its action is
  // then not shown.
  const first = offered.find(({ name }) => name === problem.action);
  return (
    <>
      {actionButton ? (
        <Button label={actionButton.text} onPress={feltAs('medium', actionButton.onPress)} style={styles.first} />
      ) : (
        first && (
          <Button label={copy(problem.actionLabel)} onPress={first.run} style={styles.first}>
            <Icon name={first.icon} size={18} color={GN_ACCENTS.onLime} />
          </Button>
        )
      )}
      <View style={styles.others}>
        {offered
          .filter((offer) => offer !== first)
          .map(({ name, icon, label, run }) => (
            <Button key={name} variant="secondary" label={label} onPress={run} style={styles.other}>
              <Icon name={icon} size={18} color={INK_SURFACES.text} />
            </Button>
          ))}
      </View>
    </>
  );
}

/**
 * Gives the feedback before the action starts, and calls run without the press event, so handlers
 * cannot rely on an argument.
 */
function feltAs(impact: Impact, run: () => void) {
  return () => {
    haptics.impact(impact);
    run();
  };
}

// Without such a page, the worker stays where he is.
const openSettings = () => void phoneSettings.openApplicationPage().catch(() => undefined);

/**
 * The measures follow from size: a well of 88 holds an icon of 44, over it an alert of 22 or a
 * line about 48 long. The line's borders have the colour of the well, which sets it off from the
 * icon of its own colour.
 */
function Well({ problem, size, radius }: { problem: Problem; size: number; radius: number }) {
  const { base, tint } = TONES[problem.tone];
  const icon = size / 2;
  return (
    <View
      {...decorative}
      style={[styles.well, { width: size, height: size, borderRadius: radius, backgroundColor: tint }]}
    >
      <Icon name={problem.icon} size={icon} color={base} />
      {problem.mark && (
        <View style={styles.mark}>
          {problem.mark === 'alert' ? (
            <Icon name="alert" size={icon * 0.5} color={base} />
          ) : (
            <View style={[styles.strike, { height: icon * 1.1, backgroundColor: base, borderColor: tint }]} />
          )}
        </View>
      )}
    </View>
  );
}

/**
 * Leaves type optional, since the presets bring their own.
 */
type PresetProps = Omit<ErrorStateProps, 'type'> & Partial<Pick<ErrorStateProps, 'type'>>;

/**
 * The caller's props are spread last and so override the preset: showSettings={false} removes the
 * settings button.
 */
export const GPSOffError = (props: PresetProps) => <ErrorState type="gps_off" showSettings {...props} />;
export const GPSPermissionError = (props: PresetProps) => <ErrorState type="gps_permission" showSettings {...props} />;
/**
 * The switch alone shows nothing; the button appears once onManualFallback is passed.
 */
export const NetworkError = (props: PresetProps) => <ErrorState type="network_error" showManualFallback {...props} />;
export const OutsideGeofenceError = (props: PresetProps) => (
  <ErrorState type="outside_geofence" showManualFallback {...props} />
);

export default ErrorState;

/**
 * Secondary buttons start from a width of 140 and grow, so a single one fills its row and those
 * that do not fit wrap. In strike, the two borders of 2 take up 4 of the width of 6, leaving a
 * visible line of 2.
 */
const styles = StyleSheet.create({
  panel: { alignItems: 'center', padding: 24 },
  well: { alignItems: 'center', justifyContent: 'center' },
  mark: { ...StyleSheet.absoluteFill, alignItems: 'center', justifyContent: 'center' },
  strike: { width: 6, borderLeftWidth: 2, borderRightWidth: 2, transform: [{ rotate: '-45deg' }] },
  title: {
    fontFamily: FONTS.bold,
    fontWeight: '700',
    fontSize: 22,
    lineHeight: 29,
    color: INK_SURFACES.text,
    textAlign: 'center',
    marginTop: 20,
  },
  message: { ...type.muted, textAlign: 'center', marginTop: 8 },
  hint: {
    alignSelf: 'stretch',
    flexDirection: 'row',
    gap: 10,
    padding: 14,
    borderRadius: 16,
    backgroundColor: INK_SURFACES.surfaceRaised,
    marginTop: 18,
  },
  hintText: { flex: 1, fontFamily: FONTS.regular, fontSize: 14, lineHeight: 20, color: INK_SURFACES.textMuted },
  first: { alignSelf: 'stretch', marginTop: 22 },
  others: { alignSelf: 'stretch', flexDirection: 'row', flexWrap: 'wrap', gap: 10, marginTop: 10 },
  other: { flexGrow: 1, flexBasis: 140 },
  pressed: { opacity: 0.7 },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    padding: 12,
    borderRadius: 18,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.surface,
  },
  rowTexts: { flex: 1 },
  rowTitle: { fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 15, lineHeight: 21, color: INK_SURFACES.text },
  rowMessage: { fontFamily: FONTS.regular, fontSize: 13.5, lineHeight: 19, color: INK_SURFACES.textMuted },
  rowRetry: {
    width: 48,
    height: 48,
    borderRadius: 14,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: INK_SURFACES.surfaceRaised,
  },
});
