/*
 * Shows one quantity kept on the phone, with its line, how far its sending has come and what was
 * measured. The entry's state picks the badge and then the part below the facts: waiting words
 * while it is pending, the reason and two choices once it is refused, nothing more when it is
 * sent. The component keeps nothing itself; a tapped choice only calls back, and the row changes
 * when its owner passes a new entry.
 */
import { View } from 'react-native';
import { CardHead } from '@/components/fieldWork/pieces';
import { materialSheetStyles } from '@/components/materials/materialSheetStyles';
import { type } from '@/components/pageStyles';
import { RefusedChoices } from '@/components/RefusedChoices';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { DAY_TO_COME, dayWords, quantityWords } from '@/services/worksiteQuantities/quantityRules';
import type { QuantityEntry } from '@/services/worksiteQuantities/quantityRuntime';
import { TONES, withOpacity } from '@/theme/ink';

/**
 * Each text is a key that copy looks up at rendering. A state without an entry here would break
 * the destructuring in PhoneRow.
 */
const BADGES = {
  sent: { text: 'Trimisă', base: TONES.green.base },
  rejected: { text: 'Refuzată', base: TONES.red.base },
  pending: { text: 'Pe telefon', base: TONES.amber.base },
};

function waitingWords({ lastErrorCode, attemptCount }: QuantityEntry): string {
  // Asked first, because the number of attempts says nothing useful here: after three attempts
  // with this code the chief still reads about the date, not about the signal.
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
  const { text, base } = BADGES[state];
  const count = photoUris.length;
  const quantity = quantityWords(row.quantityDeltaMilli, row.unitLabel, row.unitMultiplier);
  // Without photos the last fact is false, and the filter below drops it, so no separator is left
  // dangling. One photo gives '1 poză', three give '3 poze'.
  const facts = [
    quantity,
    copy(dayWords(row.dayKey)),
    count > 0 && copy(count === 1 ? '1 poză' : '{{count}} poze', { count }),
  ];
  return (
    <View testID={`quantity-row-${row.operationKey}`}>
      <CardHead
        title={row.lineLabel}
        titleLines={2}
        state={copy(text)}
        tone={{ base, tint: withOpacity(base, 0.16) }}
      />
      <FontScaleText style={type.small}>{facts.filter(Boolean).join(' · ')}</FontScaleText>
      {state === 'pending' && <FontScaleText style={type.small}>{copy(waitingWords(row))}</FontScaleText>}
      {state === 'rejected' && (
        <View style={materialSheetStyles.group}>
          <FontScaleText style={materialSheetStyles.error}>
            {copy(row.lastErrorMessage ?? 'Cantitatea a fost refuzată.')}
          </FontScaleText>
          <RefusedChoices what={`${row.lineLabel} · ${quantity}`} onCorrect={onCorrect} onGiveUp={onDismiss} />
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
