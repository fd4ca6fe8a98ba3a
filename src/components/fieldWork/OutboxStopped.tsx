import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import { type OutboxNoun, type OutboxWords, outboxWords, type QueuedAction } from '@/services/fieldWork/outboxWords';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { Button } from '../Button';
import { Icon, type IconName } from '../Icon';
import { layout, type } from '../pageStyles';
import { choicesOf, RefusedChoices } from '../RefusedChoices';
import { FontScaleText } from '../text';
import { CardHead } from './pieces';

export interface StoppedAction extends QueuedAction {
  operationId: string;
  /** The kind of thing that it is. */
  title: string;
  /** What the worker wrote there. */
  name: string;
  amount?: string;
  canCorrect?: boolean;
  /** Where its page has words of its own. */
  words?: OutboxWords & { color?: string };
}

interface OutboxStoppedProps {
  actions: undefined | readonly StoppedAction[];
  /** The caller tells of its failure. */
  onRetry?(operationId: string): Promise<unknown>;
  noun?: OutboxNoun;
  icon?: IconName;
  /** They are told in short, and a new try shows in their state alone. */
  isBrief?: boolean;
  /** Among other things they are one line, which opens them. */
  isFolded?: boolean;
  /** For a form that does not stand on a page of its own. */
  onReopened?(form: string): void;
}

/** What a worker has handed in and the office lacks: what it was, why, and what he can do about it. */
export function OutboxStopped({ actions, isFolded = false, ...cards }: OutboxStoppedProps) {
  const { copy } = useMobileCopy();
  const [retried, setRetried] = useState<string | null>(null);
  const [isOpen, setOpen] = useState(!isFolded);
  if (!actions?.length) return null;

  const retry = async (operationId: string) => {
    setRetried(operationId);
    await cards.onRetry?.(operationId).catch(() => undefined);
    setRetried(null);
  };
  return (
    <View accessibilityLiveRegion="polite" style={styles.stack}>
      {isFolded && (
        <Button
          aria-expanded={isOpen}
          icon="alert-circle-outline"
          label={copy('{{count}} nu s-au trimis', { count: actions.length })}
          onPress={() => setOpen(!isOpen)}
          variant="outline"
        />
      )}
      {isOpen &&
        actions.map((action) => (
          <StoppedCard key={action.operationId} {...cards} action={action} onRetry={retry} retried={retried} />
        ))}
    </View>
  );
}

interface StoppedCardProps extends Omit<OutboxStoppedProps, 'actions' | 'isFolded'> {
  action: StoppedAction;
  retried: string | null;
}

function StoppedCard({ action, retried, isBrief = false, onReopened, ...props }: StoppedCardProps) {
  const { copy } = useMobileCopy();
  const { onRetry, noun, icon = 'document-text-outline' } = props;
  const { operationId, title, name, amount, canCorrect, words } = action;
  const { label, caption, tone, canRetry } = words ?? outboxWords(action, noun);
  const { base, tint } = TONES.amber;
  return (
    <View style={[layout.card, styles.stack]}>
      {/* The buttons stand outside, where a screen reader can reach them. */}
      <View
        accessible
        accessibilityLabel={[title, ...(isBrief ? [] : [name]), label, caption].join('. ')}
        style={styles.stack}
      >
        <CardHead icon={icon} title={title} state={label} tone={{ base: words?.color ?? base, tint }} />
        <View style={layout.row}>
          <View style={styles.dot} />
          <FontScaleText numberOfLines={isBrief ? 1 : undefined} style={[type.body, layout.grow]}>
            {name}
          </FontScaleText>
          {!!amount && <FontScaleText style={type.strong}>{amount}</FontScaleText>}
        </View>
        <View style={layout.row}>
          <Icon name="time-outline" size={20} color={INK_SURFACES.textMuted} />
          <FontScaleText style={[type.small, layout.grow]}>{caption}</FontScaleText>
        </View>
      </View>
      {canRetry && (
        <Button
          variant="outline"
          label={copy(retried === operationId && !isBrief ? 'Se retrimite…' : 'Retrimite')}
          isDisabled={retried !== null}
          onPress={() => onRetry?.(operationId)}
        />
      )}
      {tone === 'refused' && (
        <RefusedChoices
          what={[title, name, amount].filter(Boolean).join(' · ')}
          {...choicesOf(operationId, canCorrect, onReopened)}
        />
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  stack: { gap: 10 },
  dot: { width: 6, height: 6, marginHorizontal: 7, borderRadius: 3, backgroundColor: INK_SURFACES.textMuted },
});
