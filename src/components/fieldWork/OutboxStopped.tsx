import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import { type OutboxNoun, outboxWords, type QueuedAction } from '@/services/fieldWork/outboxWords';
import { Button } from '../Button';
import { layout, type } from '../pageStyles';
import { RefusedChoices } from '../RefusedChoices';
import { FontScaleText } from '../text';

interface OutboxStoppedProps {
  actions: undefined | readonly (QueuedAction & { operationId: string; line: string; canCorrect?: boolean })[];
  /** The caller tells of its failure. */
  onRetry(operationId: string): Promise<unknown>;
  noun?: OutboxNoun;
}

/** Field actions that have not reached the server, each with what becomes of it. */
export function OutboxStopped({ actions, onRetry, noun = 'action' }: OutboxStoppedProps) {
  const { copy } = useMobileCopy();
  const [retried, setRetried] = useState<string | null>(null);
  if (!actions?.length) return null;

  const retry = async (operationId: string) => {
    setRetried(operationId);
    await onRetry(operationId).catch(() => undefined);
    setRetried(null);
  };
  return (
    <View accessibilityLiveRegion="polite" style={styles.stack}>
      {actions.map((action) => {
        const { label, caption, tone, canRetry } = outboxWords(action, noun);
        return (
          <View key={action.operationId} style={[layout.card, styles.stack]}>
            <FontScaleText style={type.warning}>{label}</FontScaleText>
            <FontScaleText numberOfLines={4} style={type.strong}>
              {action.line}
            </FontScaleText>
            <FontScaleText style={type.small}>{caption}</FontScaleText>
            {canRetry && (
              <Button
                variant="outline"
                label={copy(retried === action.operationId ? 'Se retrimite…' : 'Retrimite')}
                isDisabled={retried !== null}
                onPress={() => retry(action.operationId)}
              />
            )}
            {tone === 'refused' && (
              <RefusedChoices id={action.operationId} what={action.line} canCorrect={action.canCorrect} />
            )}
          </View>
        );
      })}
    </View>
  );
}

const styles = StyleSheet.create({ stack: { gap: 8 } });
