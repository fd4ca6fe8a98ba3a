import { router } from 'expo-router';
import { Button } from '@/components/Button';
import { FullScreenNotice } from '@/components/FullScreenNotice';
import { useMobileCopy } from '@/i18n';

/** Where a link ends that names no page. Its text stays unsaid: it may hold a token. */
export function UnmatchedRouteScreen() {
  const { copy } = useMobileCopy();
  return (
    <FullScreenNotice
      title={copy('Pagina nu există')}
      text={copy('Linkul nu duce la nicio pagină din aplicație. Verifică-l sau cere altul.')}
    >
      <Button label={copy('Mergi la început')} onPress={() => router.replace('/')} />
    </FullScreenNotice>
  );
}
