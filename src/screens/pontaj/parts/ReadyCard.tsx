/*
 * Tells a worker without a running shift how to begin one. In the two automatic modes it is a
 * notice whose body comes from `view.automatic` and whose buttons come from `listNoticeActions`;
 * in the others it shows the site, the start button and the choice of phone placement. The visible
 * texts and the spoken summary are built separately, so a change to one usually needs the same
 * change in the other.
 */
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { Heading } from '@/components/Heading';
import { Icon, type IconName } from '@/components/Icon';
import { InkGlow } from '@/components/InkGlow';
import { layout, type } from '@/components/pageStyles';
import { PontajRecoveryNotice } from '@/components/pontaj/PontajRecoveryNotice';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { SUPERVISOR_ONLY_SELF_CHECK_BLOCK_MESSAGE } from '@/services/attendanceMode/manualSelfCheckPolicy';
import { GN_ACCENTS } from '@/theme/ink';
import type { PontajScreenState } from '../state/usePontajScreen';
import { ManualStart, RECOVERING_HINT } from './ManualStart';
import { listNoticeActions } from './noticeActions';
import { PlacementChips } from './PlacementChips';

/** Below it, a start button under the title would lie behind the raised button of the tab bar. */
const TALL_WINDOW = 740;

export function ReadyCard({ screen }: { screen: PontajScreenState }) {
  const { copy } = useMobileCopy();
  const { view, isRecovering } = screen;
  // Follows the live window size, so the layout can change while the card is shown: 739 puts the
  // button beside the texts, 740 puts it below them.
  const isShort = useWindowDimensions().height < TALL_WINDOW;
  // This early return has to stay below the hooks, which React requires to run in the same order
  // on every render.
  if (view.automatic.isAutoMode) {
    const [title, body] = [copy('Auto-pontajul nu este activ acum.'), copy(view.automatic.noticeBody)];
    return (
      <View accessibilityLabel={`${title} ${body}`} style={layout.card} testID="checked-out-status">
        <PontajRecoveryNotice actions={listNoticeActions(screen)} body={body} title={title} />
      </View>
    );
  }

  // During recovery the site is held back even if a project is already at hand, which also removes
  // its note below.
  const site = isRecovering ? undefined : screen.availableProject?.name;
  const place = site ? copy('Loc de muncă disponibil: {{site}}', { site }) : copy('Nicio locație activă');
  const summary = isRecovering ? [copy('Recuperăm starea.'), copy(RECOVERING_HINT)] : [copy('Gata de lucru.'), place];
  // Chosen on every render but shown only in 'supervisor_approval' mode: `canSelfClock` separates
  // a check-in that needs approval from one that the worker may not make himself.
  const approval = screen.canSelfClock
    ? 'Pontajul necesită aprobarea responsabilului.'
    : SUPERVISOR_ONLY_SELF_CHECK_BLOCK_MESSAGE;
  // The placement is locked during a check-in and during recovery, so it can't change halfway
  // through either.
  return (
    <View accessibilityLabel={summary.join(' ')} style={[layout.card, styles.card]} testID="checked-out-status">
      <InkGlow
        color={GN_ACCENTS.lime}
        aspect={1.2}
        cx={isShort ? 0.78 : 0.5}
        cy={isShort ? 0.18 : 0.26}
        intensity={0.13}
        radius={0.34}
      />
      <View style={isShort ? styles.beside : styles.column}>
        <View style={[styles.column, isShort && styles.besideTexts]}>
          {!isRecovering && <Heading isCentred text={copy('Gata de lucru?')} />}
          {!!site && <Note icon="location" text={site} />}
          {screen.mode === 'supervisor_approval' && <Note icon="information-circle-outline" text={copy(approval)} />}
        </View>
        <View style={isShort && styles.besideStart}>
          <ManualStart screen={screen} />
        </View>
      </View>
      <PlacementChips isDisabled={screen.isCheckingIn || isRecovering} />
    </View>
  );
}

function Note({ icon, text }: { icon: IconName; text: string }) {
  return (
    <View style={styles.note}>
      <Icon name={icon} size={16} color={GN_ACCENTS.steel} />
      <FontScaleText style={[type.small, styles.noteText]}>{text}</FontScaleText>
    </View>
  );
}

/**
 * In the short layout the start column has a fixed width and the texts take the rest. Their
 * `minHeight` of 100 equals the height of the round button in `ManualStart`, so they are centred
 * against the button and not against the hint below it.
 */
const styles = StyleSheet.create({
  card: { gap: 10, paddingTop: 14, overflow: 'hidden' },
  column: { gap: 10 },
  beside: { flexDirection: 'row', gap: 8 },
  besideTexts: { flex: 1, minHeight: 100, alignSelf: 'flex-start', justifyContent: 'center' },
  besideStart: { width: 164, marginRight: -12 },
  note: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: 6 },
  noteText: { flexShrink: 1, color: GN_ACCENTS.steel },
});
