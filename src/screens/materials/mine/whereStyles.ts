/*
 * Maps the tone of a status to its text style; wait and calm look the same, as small text.
 */
import type { TextStyle } from 'react-native';
import { materialSheetStyles } from '@/components/materials/materialSheetStyles';
import { type } from '@/components/pageStyles';
import type { WhereTone } from '@/services/materials/myMaterials';

export const WHERE_STYLES: Readonly<Record<WhereTone, TextStyle>> = {
  ok: materialSheetStyles.done,
  wait: type.small,
  calm: type.small,
  refused: materialSheetStyles.error,
};
