/*
 * Lets the worker choose the site for attendance from a sheet. The matches fill the list, and the
 * nearby candidates step in only when there are none; the explanation, the section heading and the
 * rows are worded to suit. Picking a row reports its project id and leaves the rest to the owner.
 */
import { StyleSheet, View } from 'react-native';
import { copy, getMobileLocale, useMobileCopy } from '@/i18n';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { formatTenths } from '@/utils/formatters';
import { Icon } from '../Icon';
import { Pressable } from '../Pressable';
import { layout, type } from '../pageStyles';
import { FontScaleText } from '../text';
import { WorkerSheet } from '../WorkerSheet';

export interface SiteCandidate {
  projectId: string;
  projectName: string;
  /** The worker is checked in there. */
  isActive?: boolean;
  /**
   * Read only when the list is an assigned selection; anything but company is worded as assigned.
   */
  manualScopeKind?: 'assigned' | 'company';
  /**
   * Decides between being at the site and being near it in the row's second line.
   */
  contains: boolean;
  /** Not a number when unknown. */
  distanceToCentroidMeters: number;
}

interface SitePickerSheetProps {
  isOpen: boolean;
  onClose(): void;
  /** The owner closes the sheet. */
  onPick(projectId: string): void;
  /**
   * Their number, not that of the rows shown, picks the wording of the explanation and the
   * heading.
   */
  matches: readonly SiteCandidate[];
  nearbyCandidates?: readonly SiteCandidate[];
  /**
   * Hides the rows even when there are some, so nothing can be picked from a list still being
   * searched.
   */
  loading?: boolean;
  /**
   * Goes through the lookup in the sheet, unlike the subtitle.
   */
  title?: string;
  /** Comes looked up already. */
  subtitle?: string;
  /** The list is the worker's own sites, not what the GPS found. */
  assignedSelection?: boolean;
}

/**
 * Tenths below 10 m, whole metres below 1000 and tenths of a kilometre from there: 640 gives 640
 * m, 2400 gives 2.4 km. Infinite values get the dash too.
 */
export function formatDistance(metres: number, locale: string): string {
  if (!Number.isFinite(metres)) return '—';
  if (metres < 10) return `${formatTenths(metres, locale)} m`;
  return metres < 1000 ? `${Math.round(metres)} m` : `${formatTenths(metres / 1000, locale)} km`;
}

/**
 * Loading comes first, so a count from an unfinished search is not announced. With no match,
 * hasNearby tells a choice left to the worker from having nothing to offer.
 */
function explain(loading: boolean, count: number, hasNearby: boolean): string {
  if (loading) return copy('Se caută locațiile apropiate...');
  if (count > 1) return copy('Ești lângă {{count}} locații — alege unde lucrezi.', { count });
  if (count === 1) return copy('Confirmă locația pentru pontaj.');
  return hasNearby
    ? copy('GPS-ul nu e destul de precis ca să decidem automat. Alege locația unde ești.')
    : copy('Nu ești lângă nicio locație. Apropie-te și încearcă din nou.');
}

/**
 * Zero matches means the rows are nearby candidates, so that case is settled before the assigned
 * wording.
 */
function nameSection(count: number, isAssigned: boolean): string {
  if (count === 0) return copy('În apropiere');
  if (isAssigned) return copy('Locuri de muncă disponibile');
  return count > 1 ? copy('Ești lângă {{count}} locații', { count }) : copy('Confirmă locația');
}

export function SitePickerSheet({
  isOpen,
  onClose,
  onPick,
  matches,
  nearbyCandidates = [],
  loading = false,
  title = 'Alege locația',
  subtitle,
  assignedSelection = false,
}: SitePickerSheetProps) {
  // Called as a hook only: the texts below come from the imported copy.
  useMobileCopy();
  // The two lists are never mixed; a single match already keeps the nearby ones out.
  const rows = matches.length > 0 ? matches : nearbyCandidates;
  return (
    <WorkerSheet visible={isOpen} title={copy(title)} onClose={onClose} tallest={0.75} closesBySwipe={false}>
      <FontScaleText style={type.muted}>{subtitle ?? explain(loading, matches.length, rows.length > 0)}</FontScaleText>
      {loading || rows.length === 0 ? (
        <FontScaleText style={[type.body, styles.section]}>
          {copy(loading ? 'Se încarcă...' : 'Nicio locație nu e în raza GPS-ului tău.')}
        </FontScaleText>
      ) : (
        <View style={styles.section}>
          <FontScaleText style={type.kicker}>{nameSection(matches.length, assignedSelection)}</FontScaleText>
          {rows.map((candidate) => (
            <CandidateRow
              key={candidate.projectId}
              assignedSelection={assignedSelection}
              candidate={candidate}
              onPress={() => onPick(candidate.projectId)}
            />
          ))}
        </View>
      )}
    </WorkerSheet>
  );
}

/**
 * One site as a button. The spoken label names the site alone; the detail line is for the eye.
 */
function CandidateRow(props: { candidate: SiteCandidate; onPress(): void; assignedSelection: boolean }) {
  const { projectName, isActive, manualScopeKind, contains, distanceToCentroidMeters } = props.candidate;
  const distance = copy('la {{distance}}', { distance: formatDistance(distanceToCentroidMeters, getMobileLocale()) });
  // An assigned selection names the kind of assignment and leaves the distance out, since GPS did
  // not produce that list.
  const detail = props.assignedSelection
    ? copy(manualScopeKind === 'company' ? 'Loc de muncă al firmei' : 'Loc de muncă atribuit')
    : `${copy(contains ? 'Ești aici' : 'În apropiere')} • ${distance}`;
  // The site the worker is checked in at gets a lime border, pin and check mark in place of the
  // arrow, but can still be pressed.
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={copy('Selectează {{site}}', { site: projectName })}
      onPress={props.onPress}
      style={({ pressed }) => [layout.row, styles.row, isActive && styles.active, pressed && layout.pressed]}
    >
      <Icon name="location-outline" size={24} color={isActive ? GN_ACCENTS.lime : GN_ACCENTS.steel} />
      <View style={layout.grow}>
        {/* Whole: sites of one street differ in their last word, and hours are booked to the chosen one. */}
        <FontScaleText style={type.strong}>{projectName}</FontScaleText>
        <FontScaleText style={type.small}>{detail}</FontScaleText>
      </View>
      {isActive ? (
        <Icon name="checkmark-circle" size={22} color={GN_ACCENTS.lime} />
      ) : (
        <Icon name="chevron-forward" size={18} color={INK_SURFACES.textFaint} />
      )}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  section: { marginTop: 20, gap: 10 },
  row: {
    minHeight: 68,
    paddingHorizontal: 16,
    paddingVertical: 10,
    borderRadius: 18,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.surfaceRaised,
  },
  active: { borderColor: GN_ACCENTS.limeSoft },
});
