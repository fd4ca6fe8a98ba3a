/*
 * Finds an article of the estimate by what is typed and hands the tapped one to the form. The
 * query lives in the screen state, so each keystroke goes up through setQuery and comes back as a
 * new list of matches. The matches and the amounts done are both worked out from the same
 * choosable value, which keeps them in step.
 */
import { View } from 'react-native';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { TextField } from '@/components/TextField';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { quantityWords } from '@/services/worksiteQuantities/quantityRules';
import { doneOf, matchesOf } from './quantityForm';
import type { QuantitiesState } from './useQuantities';

export function SearchCard({ screen }: { screen: QuantitiesState }) {
  const { copy } = useMobileCopy();
  const { choosable, query, setQuery, chooseLine } = screen;
  // Also empty when choosable holds no lines at all, so the message about no match then appears
  // whatever was typed.
  const matches = matchesOf(choosable, query);
  return (
    <View style={fieldLayout.card}>
      <TextField
        accessibilityLabel={copy('Caută articolul')}
        autoCapitalize="none"
        autoCorrect={false}
        onChangeText={setQuery}
        placeholder={copy('Caută articolul: cod sau cuvânt')}
        value={query}
      />
      {matches.length === 0 && (
        <FontScaleText style={type.muted}>{copy('Niciun articol nu se potrivește.')}</FontScaleText>
      )}
      {matches.map((line) => {
        // Done includes what still waits on the phone: 40_000 executed and 5000 waiting show as
        // 45_000 thousandths out of the contracted amount. Both amounts take the same unit and
        // multiplier, so they can be compared.
        const { lineCode, description, unit, unitMultiplier, contractedMilli } = line;
        // The whole line is passed on, not just its code, because withLine compares its unit with
        // that of a refused quantity.
        return (
          <Pressable
            key={lineCode}
            accessibilityRole="button"
            accessibilityLabel={`${lineCode} ${description}`}
            onPress={() => chooseLine(line)}
            style={({ pressed }) => [layout.target, pressed && layout.pressed]}
          >
            <FontScaleText style={type.kicker}>{lineCode}</FontScaleText>
            <FontScaleText numberOfLines={2} style={type.strong}>
              {description}
            </FontScaleText>
            <FontScaleText style={type.small}>
              {copy('{{done}} din {{total}}', {
                done: quantityWords(doneOf(choosable, line), unit, unitMultiplier),
                total: quantityWords(contractedMilli, unit, unitMultiplier),
              })}
            </FontScaleText>
          </Pressable>
        );
      })}
    </View>
  );
}
