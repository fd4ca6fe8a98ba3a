import { router } from 'expo-router';
import { type ReactNode, useState } from 'react';
import { View } from 'react-native';
import { Button } from '@/components/Button';
import { ErrorBoundary } from '@/components/ErrorBoundary';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { useMobileCopy } from '@/i18n';
import { failureCode } from '@/services/foundation/callFailure';
import { historyFailure, SESSION_REQUIRED } from '@/services/materials/requestHistory';
import { Remark } from '../../leave/Remark';

export function HistoryError({ code, onRetry }: { code: string; onRetry?(): void }) {
  const { copy } = useMobileCopy();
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

/** Shows a refused query in place of what it was for. A retry builds the content anew, which asks anew. */
export function HistoryBoundary({ children }: { children: ReactNode }) {
  const [code, setCode] = useState('');
  const [tries, setTries] = useState(0);
  return (
    <ErrorBoundary
      key={tries}
      onError={(error) => setCode(failureCode(error))}
      fallback={<HistoryError code={code} onRetry={() => setTries(tries + 1)} />}
    >
      {children}
    </ErrorBoundary>
  );
}
