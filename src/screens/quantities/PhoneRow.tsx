import { View } from 'react-native';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { GiveUpLink } from '@/components/GiveUpLink';
import { materialSheetStyles } from '@/components/materials/materialSheetStyles';
import { layout, type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { DAY_TO_COME, dayWords, quantityWords } from '@/services/worksiteQuantities/quantityRules';
import type { QuantityEntry } from '@/services/worksiteQuantities/quantityRuntime';
import { TONES, withOpacity } from '@/theme/ink';

const BADGES = {
  sent: { text: 'Trimisă', color: TONES.green.base },
  rejected: { text: 'Refuzată', color: TONES.red.base },
  pending: { text: 'Pe telefon', color: TONES.amber.base },
};

function waitingWords({ lastErrorCode, attemptCount }: QuantityEntry): string {
  if (lastErrorCode === DAY_TO_COME) return 'Ziua nu a venit încă. Verifică data telefonului.';
  return attemptCount > 0 ? 'Nu a plecat încă: se reîncearcă când ai semnal.' : 'Pleacă singură când ai semnal.';
}

interface PhoneRowProps {
  row: QuantityEntry;
  onCorrect(): void;
  onDismiss(): void;
}

export function PhoneRow({ row, onCorrect, onDismiss }: PhoneRowProps) {
  const { copy } = useMobileCopy();
  const { state, photoUris } = row;
  const { text, color } = BADGES[state];
  const count = photoUris.length;
  const quantity = quantityWords(row.quantityDeltaMilli, row.unitLabel, row.unitMultiplier);
  const facts = [
    quantity,
    copy(dayWords(row.dayKey)),
    count > 0 && copy(count === 1 ? '1 poză' : '{{count}} poze', { count }),
  ];
  return (
    <View testID={`quantity-row-${row.operationKey}`}>
      <View style={layout.row}>
        <FontScaleText numberOfLines={2} style={[type.strong, layout.grow]}>
          {row.lineLabel}
        </FontScaleText>
        <FontScaleText
          style={[type.kicker, materialSheetStyles.badge, { color, backgroundColor: withOpacity(color, 0.16) }]}
        >
          {copy(text)}
        </FontScaleText>
      </View>
      <FontScaleText style={type.small}>{facts.filter(Boolean).join(' · ')}</FontScaleText>
      {state === 'pending' && <FontScaleText style={type.small}>{copy(waitingWords(row))}</FontScaleText>}
      {state === 'rejected' && (
        <View>
          <FontScaleText style={materialSheetStyles.error}>
            {copy(row.lastErrorMessage ?? 'Cantitatea a fost refuzată.')}
          </FontScaleText>
          <View style={fieldLayout.pair}>
            <TextLink label={copy('Corectează și trimite din nou')} onPress={onCorrect} />
            <GiveUpLink what={`${row.lineLabel} · ${quantity}`} onGiveUp={onDismiss} />
          </View>
        </View>
      )}
      {row.photoStorageIds.includes('') && (
        <FontScaleText style={type.small}>
          {copy('O poză nu mai era pe telefon; cantitatea a plecat fără ea.')}
        </FontScaleText>
      )}
    </View>
  );
}
