import { FullScreenNotice } from '@/components/FullScreenNotice';
import { useMobileCopy } from '@/i18n';

/** This build cannot record attendance: nothing else of the application starts. */
export function NativeRuntimeUnavailableScreen() {
  const { copy } = useMobileCopy();
  return (
    <FullScreenNotice
      title={copy('Versiune APK incompatibilă')}
      text={copy(
        'Această aplicație necesită modulul nativ Attendance Core. Te rog să descarci și să instalezi cea mai recentă versiune APK din pagina /download.',
      )}
    />
  );
}
