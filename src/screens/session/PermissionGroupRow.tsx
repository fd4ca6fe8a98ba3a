/*
 * Draws one group of phone permissions as a card with its state, explanation, hints for the
 * phone's settings and a button to ask for it. It holds no state of its own: the page passes in
 * the group's state and the permission snapshot, and the press goes back through `onRequest`. The
 * card shows no button once the whole group is done.
 */
import { StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { Icon } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { PermissionSnapshot } from '@/services/workerSession/permissionState';
import { INK_SURFACES, TONES } from '@/theme/ink';
import type { GroupState, PermissionGroup } from './permissionGroups';

interface PermissionGroupRowProps {
  group: PermissionGroup;
  state: GroupState;
  permissions: PermissionSnapshot;
  /** The worker was asked, and something that cannot be done without is still missing. */
  needsAttention: boolean;
  /**
   * The page sets this on all rows while a request runs, so a second one cannot be started.
   * `isRequesting` marks the row whose permission is being asked for, and only that one shows the
   * busy button.
   */
  isBusy: boolean;
  isRequesting: boolean;
  onRequest: () => void;
}

/** What to do on the phone's own pages, which look different on every phone. */
function guidanceFor({ key, items }: PermissionGroup, permissions: PermissionSnapshot): string[] {
  // Hints add up: the reliability group can get two at once, and a group that matches no condition
  // gets an empty list. Each text is used as a React key, so they must differ.
  const guidance: string[] = [];
  // Tests for anything but granted, so the hint also appears before the worker has been asked.
  if (key === 'location' && permissions.locationBackground !== 'granted') {
    guidance.push(
      'Pe pagina de locație a telefonului, alege „Permite întotdeauna”, ca pontajul să meargă și cu ecranul stins.',
    );
  }
  if (key === 'reliability' && permissions.unusedAppPause !== 'granted') {
    guidance.push(
      'În setările aplicației, oprește „Întrerupe activitatea în aplicațiile nefolosite”. Pe unele telefoane se numește altfel.',
    );
  }
  if (key === 'reliability' && items.some((item) => permissions[item] === 'undetermined')) {
    guidance.push('Încă neverificat. Revenim la verificare când te întorci din Setări.');
  }
  return guidance;
}

export function PermissionGroupRow({
  group,
  state: { allDone, criticalMissing },
  permissions,
  needsAttention,
  isBusy,
  isRequesting,
  onRequest,
}: PermissionGroupRowProps) {
  const { copy } = useMobileCopy();
  const title = copy(group.title);
  const action = needsAttention ? copy('Reîncearcă') : copy('Activează');
  // The order decides. A group with a critical permission missing reads "Necesar pentru Orvanta"
  // in muted text at first and turns amber once `needsAttention` is set; `allDone` overrides both.
  const [status, color] = allDone
    ? [copy('Gata'), TONES.green.base]
    : needsAttention
      ? [copy('Mai are nevoie de atenție'), TONES.amber.base]
      : [criticalMissing ? copy('Necesar pentru Orvanta') : copy('Opțional'), INK_SURFACES.textMuted];

  // The visible label is emptied while the request runs, but the accessibility label still names
  // the action and the group.
  return (
    <View style={[layout.card, styles.row]}>
      <View style={layout.row}>
        <Icon
          name={allDone ? 'checkmark-circle' : group.icon}
          size={28}
          color={allDone ? TONES.green.base : INK_SURFACES.text}
        />
        <View style={layout.grow}>
          <FontScaleText style={type.heading}>{title}</FontScaleText>
          <FontScaleText style={[type.small, { color }]}>{status}</FontScaleText>
        </View>
      </View>
      <FontScaleText style={type.muted}>{copy(group.explanation)}</FontScaleText>
      {guidanceFor(group, permissions).map((text) => (
        <FontScaleText key={text} style={type.small}>
          {copy(text)}
        </FontScaleText>
      ))}
      {needsAttention && (
        <FontScaleText accessibilityLiveRegion="polite" style={type.warning}>
          {copy('Nu este activată încă. Încearcă din nou sau deschide setările telefonului.')}
        </FontScaleText>
      )}
      {!allDone && (
        <Button
          variant="secondary"
          accessibilityLabel={`${action}: ${title}`}
          isBusy={isRequesting}
          isDisabled={isBusy}
          label={isRequesting ? '' : action}
          onPress={onRequest}
        />
      )}
    </View>
  );
}

const styles = StyleSheet.create({ row: { gap: 10 } });
