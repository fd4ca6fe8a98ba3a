/*
 * Draws the form in which the worker enters what he received of a delivery. State and rules live
 * in the ReceiptForm passed in: the sheet shows its request, writes typed text back by item id and
 * starts the confirmation. A request of null closes the sheet, so the form ends itself by dropping
 * its request.
 */
import { View } from 'react-native';
import { Button } from '@/components/Button';
import { materialSheetStyles as styles } from '@/components/materials/materialSheetStyles';
import { type } from '@/components/pageStyles';
import { TextField } from '@/components/TextField';
import { CopyText, FontScaleText } from '@/components/text';
import { WorkerSheet } from '@/components/WorkerSheet';
import { useMobileCopy } from '@/i18n';
import { deliveredQuantity } from '@/services/materials/receipts';
import type { ReceiptForm } from './useReceiptForm';

interface ReceiptSheetProps {
  /**
   * Owned by the caller's useReceiptForm, so typed amounts outlive the sheet being hidden.
   */
  form: ReceiptForm;
  /** The screen is in front. */
  isShown: boolean;
}

/**
 * The amounts are totals that include earlier receipts, not additions: with 12 received before and
 * 3 now, the worker enters 15. While a confirmation is pending the fields are locked, because the
 * same quantities have to go out again, but the button can still be pressed.
 */
export function ReceiptSheet({ form, isShown }: ReceiptSheetProps) {
  const { copy } = useMobileCopy();
  // confirmingId may belong to a request other than the one shown; the button is busy in that case
  // too, as one confirmation runs at a time.
  const { request, isPending, error, confirmingId } = form;
  return (
    <WorkerSheet
      dark
      scrollable
      visible={isShown && request !== null}
      onClose={form.close}
      title={copy('Ce ai primit efectiv?')}
    >
      <View style={styles.form}>
        <CopyText style={type.muted}>
          Scrie cât ai primit în total pentru fiecare articol, inclusiv primirile deja confirmate. Poți confirma și o
          primire parțială; restul rămâne de rezolvat.
        </CopyText>
        {isPending && (
          <CopyText accessibilityLiveRegion="polite" style={type.warning}>
            Există o confirmare în curs. Reîncercăm exact aceleași cantități până primim răspunsul serverului.
          </CopyText>
        )}
        {request?.items.map((item) => (
          <View key={item.itemId} style={styles.group}>
            <FontScaleText style={type.strong}>
              {`${item.materialName} · ${item.unit || 'buc'} ${copy('(livrat: {{quantity}})', { quantity: deliveredQuantity(item) })}`}
            </FontScaleText>
            <TextField
              accessibilityLabel={copy('Cantitate primită {{name}}', { name: item.materialName })}
              keyboardType="decimal-pad"
              isDisabled={isPending}
              maxLength={16}
              value={form.entered[item.itemId] ?? ''}
              onChangeText={(text) => form.type(item.itemId, text)}
            />
          </View>
        ))}
        {error && (
          <FontScaleText accessibilityRole="alert" style={styles.error}>
            {copy(error)}
          </FontScaleText>
        )}
        <Button
          size="lg"
          label={copy(confirmingId ? 'Se verifică…' : 'Confirmă cantitățile primite')}
          accessibilityLabel={copy('Confirmă cantitățile primite')}
          isBusy={confirmingId !== null}
          isDisabled={!form.canConfirm}
          onPress={form.confirmDelivered}
        />
      </View>
    </WorkerSheet>
  );
}
