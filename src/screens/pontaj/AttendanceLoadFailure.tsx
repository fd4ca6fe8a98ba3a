/*
 * Stands in for the attendance tab when its content could not be loaded, and offers a restart or
 * the way home. The restart runs through useOneAtATime, whose busy flag drives the button, while a
 * local flag remembers whether the last attempt failed.
 */
import { router } from 'expo-router';
import { useState } from 'react';
import { ScrollView, StyleSheet } from 'react-native';
import { Button } from '@/components/Button';
import { PageTitle } from '@/components/Heading';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useMobileCopy } from '@/i18n';
import { restartApplication } from '@/services/foundation/restartApplication';

/** A worker's first thought is to install the application anew, which would lose what he has not sent. */
export function AttendanceLoadFailure() {
  const { copy } = useMobileCopy();
  const { isBusy, run } = useOneAtATime();
  // This stays true while a new attempt runs; the warning is hidden then by the busy flag, and
  // returns if that attempt fails too.
  const [hasFailed, setFailed] = useState(false);
  // Both outcomes are handled here, so a rejected restart becomes the warning and does not reject
  // the promise given to run.
  const restart = () =>
    restartApplication().then(
      () => setFailed(false),
      () => setFailed(true),
    );
  return (
    <ScrollView style={layout.page} contentContainerStyle={styles.column}>
      <PageTitle text={copy('Pontajul nu se poate deschide acum')} />
      <FontScaleText style={type.muted}>
        {copy(
          'Repornește aplicația și încearcă din nou. Nu dezinstala aplicația și nu șterge datele ei: ai putea pierde datele netrimise.',
        )}
      </FontScaleText>
      {hasFailed && !isBusy && (
        <FontScaleText accessibilityRole="alert" style={type.warning}>
          {copy(
            'Repornirea automată nu a reușit. Închide și redeschide aplicația. Dacă problema continuă, contactează responsabilul firmei.',
          )}
        </FontScaleText>
      )}
      <Button
        isBusy={isBusy}
        label={copy(isBusy ? 'Se repornește…' : 'Repornește aplicația')}
        onPress={() => void run(restart)}
      />
      <Button label={copy('Înapoi la Acasă')} onPress={() => router.replace('/(tabs)')} variant="secondary" />
    </ScrollView>
  );
}

/**
 * flexGrow lets the column fill the page so that short content is centred, while taller content,
 * as with large text, can still scroll.
 */
const styles = StyleSheet.create({
  column: { flexGrow: 1, justifyContent: 'center', gap: 16, padding: 24, paddingBottom: 120 },
});
