/*
 * Shows a card for one queued material action with what it is about, its state and what can be
 * done with it. Two helpers turn the action into words: one gives the title, name and amount, the
 * other the label, colour, caption and the permitted steps. The card keeps no state, so after a
 * retry it relies on onReload to bring in the new action.
 */
import { StyleSheet, View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import {
  type QueuedMaterialAction,
  queuedMaterialWorkLine,
  queuedMaterialWorkState,
} from '@/services/materials/queuedWork';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { Button } from '../Button';
import { Icon } from '../Icon';
import { layout, type } from '../pageStyles';
import { RefusedChoices } from '../RefusedChoices';
import { FontScaleText } from '../text';
import { materialSheetStyles } from './materialSheetStyles';

interface QueuedMaterialWorkCardProps {
  action: QueuedMaterialAction;
  /**
   * Must return a promise, because the reload hangs on its outcome.
   */
  onRetry(operationId: string): Promise<unknown>;
  /** Follows every retry, so that the row shows its real state also after a failed one. */
  onReload(): void;
}

/** A request or a use declaration that is still on the phone. */
export function QueuedMaterialWorkCard({ action, onRetry, onReload }: QueuedMaterialWorkCardProps) {
  const { copy } = useMobileCopy();
  const { title, name, amount } = queuedMaterialWorkLine(action);
  // Retrying and correcting are decided separately, so a card may show either, both or neither.
  const { label, color, caption, canRetry, canCorrect } = queuedMaterialWorkState(action);
  // Drops the result or the error that the promise would pass along. Given for both outcomes, it
  // also handles a rejection, which would otherwise go unhandled.
  const reload = () => onReload();
  // The accessible view is a single element to a screen reader and speaks title, label and caption
  // as sentences; controls inside it could not be reached one by one.
  return (
    <View style={[layout.card, materialSheetStyles.group]}>
      {/* The button stands outside, where a screen reader can reach it. */}
      <View accessible accessibilityLabel={[title, label, caption].join('. ')} style={materialSheetStyles.group}>
        <View style={[layout.row, styles.header]}>
          <Icon name="cube-outline" size={20} color={INK_SURFACES.textMuted} />
          <FontScaleText style={[type.strong, styles.title]}>{title}</FontScaleText>
          <FontScaleText style={[type.kicker, materialSheetStyles.badge, styles.badge, { color }]}>
            {label}
          </FontScaleText>
        </View>
        <View style={layout.row}>
          <View style={styles.dot} />
          <FontScaleText style={[type.body, layout.grow]}>{name}</FontScaleText>
          <FontScaleText style={type.strong}>{amount}</FontScaleText>
        </View>
        <View style={layout.row}>
          <Icon name="time-outline" size={20} color={INK_SURFACES.textMuted} />
          <FontScaleText style={[type.small, layout.grow]}>{caption}</FontScaleText>
        </View>
      </View>
      {canRetry && (
        <Button
          variant="outline"
          label={copy('Retrimite')}
          onPress={() => onRetry(action.operationId).then(reload, reload)}
        />
      )}
      {canCorrect && <RefusedChoices id={action.operationId} what={[name, amount].join(' · ')} />}
    </View>
  );
}

/**
 * The dot takes up 6 + 2 * 7 = 20, the width of the icons above and below, so the three texts
 * start at the same edge. The header may wrap, which moves the badge to a second line beside a
 * long title or large text.
 */
const styles = StyleSheet.create({
  header: { flexWrap: 'wrap', rowGap: 6 },
  title: { flexGrow: 1 },
  badge: { backgroundColor: TONES.amber.tint },
  dot: { width: 6, height: 6, marginHorizontal: 7, borderRadius: 3, backgroundColor: INK_SURFACES.textMuted },
});
