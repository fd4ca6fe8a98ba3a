import { memo, useState } from 'react';
import { DoorRow } from '@/components/hours/DoorRow';
import { useFocusedRun } from '@/hooks/useFocusedRun';
import { useMobileCopy } from '@/i18n';
import { homeWaitingWords } from '@/services/worksiteQuantities/quantityRules';
import { countPhoneQuantitiesWaiting } from '@/services/worksiteQuantities/quantityRuntime';
import { useAuthStore } from '@/store/authStore';

export const QuantitiesHomeDoor = memo(() => {
  const isSiteChief = useAuthStore(({ user }) => user?.role === 'sef_santier');
  return isSiteChief ? <Door /> : null;
});

function Door() {
  const { copy } = useMobileCopy();
  const [count, setCount] = useState(0);
  useFocusedRun('', async (isCurrent) => {
    const waiting = await countPhoneQuantitiesWaiting().catch(() => 0);
    if (isCurrent()) setCount(waiting);
  });
  return (
    <DoorRow
      detail={count > 0 ? copy(homeWaitingWords(count), { count }) : copy('Notează ce s-a lucrat pe șantier')}
      icon="clipboard-outline"
      isWaiting={count > 0}
      route="/cantitati"
      testID="home-quantities-door"
      title={copy('Cantități în deviz')}
    />
  );
}
