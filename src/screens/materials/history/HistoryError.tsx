import { router } from 'expo-router';
import { View } from 'react-native';
import { Button } from '@/components/Button';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { useMobileCopy } from '@/i18n';
import { failureCode } from '@/services/foundation/callFailure';
import { historyFailure, SESSION_REQUIRED } from '@/services/materials/requestHistory';
import { Remark } from '../../leave/Remark';

/** Stands in place of what a refused query was for, until it is answered: under a renewed session it is asked anew. */
export function HistoryError({ error, onRetry }: { error: unknown; onRetry(): void }) {
  const { copy } = useMobileCopy();
  const code = failureCode(error);
  const { title, text } = historyFailure(code);
  return (
    <View style={fieldLayout.card}>
      <Remark icon="alert-circle-outline" tone="amber" title={copy(title)} text={copy(text)} />
      {code === SESSION_REQUIRED ? (
        <Button label={copy('Intră în cont')} onPress={() => router.replace('/(auth)/login')} />
      ) : (
        <Button variant="outline" label={copy('Încearcă din nou')} onPress={onRetry} />
      )}
    </View>
  );
}
