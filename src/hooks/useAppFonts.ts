import { Inter_400Regular } from '@expo-google-fonts/inter/400Regular';
import { Inter_500Medium } from '@expo-google-fonts/inter/500Medium';
import { Inter_600SemiBold } from '@expo-google-fonts/inter/600SemiBold';
import { Inter_700Bold } from '@expo-google-fonts/inter/700Bold';
import { Inter_800ExtraBold } from '@expo-google-fonts/inter/800ExtraBold';
import { Inter_900Black } from '@expo-google-fonts/inter/900Black';
import { useFonts } from 'expo-font';
import { FONTS } from '@/theme/fonts';

export { FONTS };

const faces = {
  [FONTS.regular]: Inter_400Regular,
  [FONTS.medium]: Inter_500Medium,
  [FONTS.semibold]: Inter_600SemiBold,
  [FONTS.bold]: Inter_700Bold,
  [FONTS.extrabold]: Inter_800ExtraBold,
  [FONTS.black]: Inter_900Black,
};

/** True once loading is over. Nothing waits for it: without a face, texts show in the phone's own font. */
export function useAppFonts(): boolean {
  const [loaded, failure] = useFonts(faces);
  return loaded || failure !== null;
}
