/*
 * Gives a user with the role 'sef_santier' a row into /cantitati, with a detail line that follows
 * what the phone still holds. The role is checked in an outer component, so the two reads in the
 * inner one are mounted for that role alone.
 */
import { memo } from 'react';
import { DoorRow } from '@/components/hours/DoorRow';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useRead } from '@/hooks/useRead';
import { useMobileCopy } from '@/i18n';
import { homeWaitingWords } from '@/services/worksiteQuantities/quantityRules';
import {
  countPhoneQuantitiesWaiting,
  listSitesOfUnsentQuantities,
} from '@/services/worksiteQuantities/quantityRuntime';
import { useAuthStore } from '@/store/authStore';

export const QuantitiesHomeDoor = memo(() => {
  const isSiteChief = useAuthStore(({ user }) => user?.role === 'sef_santier');
  return isSiteChief ? <Door /> : null;
});

function Door() {
  const { copy } = useMobileCopy();
  // Both reads are paused while the screen is out of focus.
  const isPaused = !useIsScreenFocused();
  // Until the first answer the count is 0, so the row starts with the idle words.
  const { answer: count = 0 } = useRead('waiting', countPhoneQuantitiesWaiting, { isPaused });
  const { answer: sites } = useRead('sites', listSitesOfUnsentQuantities, { isPaused });
  // No answer yet counts as not refused. Waiting quantities take precedence in the detail line,
  // but either condition marks the row as waiting.
  const isRefused = !!sites?.some(({ hasRefused }) => hasRefused);
  // A quantity that no longer waits may have been refused while no screen was open.
  const idle = isRefused ? 'Ai cantități refuzate de birou' : 'Notează ce s-a lucrat pe șantier';
  return (
    <DoorRow
      detail={count > 0 ? copy(homeWaitingWords(count), { count }) : copy(idle)}
      icon="clipboard-outline"
      isWaiting={count > 0 || isRefused}
      route="/cantitati"
      testID="home-quantities-door"
      title={copy('Cantități în deviz')}
    />
  );
}
