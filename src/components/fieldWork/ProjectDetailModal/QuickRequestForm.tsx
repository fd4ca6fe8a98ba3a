/*
 * Draws the fields of a material request and keeps no state of its own: values, edits and checks
 * come from the request object that the parent got from useQuickRequest. A keystroke goes through
 * change to a new form, and from that the hook works out again whether the quantity warning shows
 * and whether sending is allowed. The site is not part of that object, so its id is handed over
 * only at the press of the send button.
 */
import { StyleSheet, View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import { Button } from '../../Button';
import { WorkerListFilters } from '../../list';
import { layout, type } from '../../pageStyles';
import { TextField } from '../../TextField';
import { FontScaleText } from '../../text';
import type { QuickRequest } from './useQuickRequest';

export function QuickRequestForm({ request, projectId }: { request: QuickRequest; projectId: string }) {
  const { copy } = useMobileCopy();
  const { form, change, isSending } = request;
  // Ties one form entry to one input: the same name picks the value shown and the entry that an
  // edit replaces, so the two cannot drift apart.
  const field = (name: keyof typeof form, label: string) => ({
    label,
    placeholder: label,
    accessibilityLabel: label,
    value: form[name],
    onChangeText: (text: string) => change(name, text),
  });
  // The keys are what the form stores and the server receives; the labels are only for reading.
  // The empty form starts with "normal", so that key has to stay here for a choice to be marked at
  // the start.
  const urgencies = [
    { key: 'normal', label: copy('Normal') },
    { key: 'urgent', label: copy('Urgent') },
    { key: 'critical', label: copy('Critic') },
  ];
  return (
    <View style={styles.form}>
      <TextField {...field('materialName', copy('Ce material îți trebuie?'))} />
      <View style={layout.row}>
        <View style={layout.grow}>
          <TextField {...field('quantity', copy('Cantitate'))} keyboardType="decimal-pad" />
        </View>
        <View style={layout.grow}>
          <TextField {...field('unit', copy('Unitate'))} />
        </View>
      </View>
      {request.isQuantityWrong && (
        <FontScaleText accessibilityLiveRegion="polite" style={type.warning}>
          {copy(
            'Introdu o cantitate mai mare decât 0, de cel mult 1.000.000. Poți folosi virgulă sau punct, de exemplu 1,5.',
          )}
        </FontScaleText>
      )}
      <FontScaleText style={type.kicker}>{copy('Prioritate')}</FontScaleText>
      <WorkerListFilters items={urgencies} onSelect={(urgency) => change('urgency', urgency)} selected={form.urgency} />
      <TextField {...field('notes', copy('Detalii (opțional)'))} multiline />
      <Button label={copy('Renunță')} onPress={() => request.setShown(false)} variant="ghost" />
      <Button
        isBusy={isSending}
        isDisabled={!request.canSend}
        label={copy(isSending ? 'Se trimite…' : 'Trimite cererea')}
        onPress={() => void request.send(projectId)}
      />
    </View>
  );
}

const styles = StyleSheet.create({ form: { gap: 12 } });
