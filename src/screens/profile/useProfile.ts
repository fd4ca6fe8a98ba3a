/*
 * Gathers what the profile shows and what can be done on it. The states of server and phone come
 * from hooks and pass through the rules in `profileRules`, while the open overlay, the language
 * change and the sounds are kept here. The returned functions change these or call the services.
 */
import { useEffect, useState } from 'react';
import { useNiche } from '@/hooks/niche';
import { useOfflineMapStatus } from '@/hooks/sites/useOfflineMapStatus';
import { useMobileSessionBootstrap } from '@/hooks/useMobileSessionBootstrap';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { changeLanguage, type Language, useMobileCopy } from '@/i18n';
import { getUiSoundsEnabled, hapticService, setUiSoundsEnabled } from '@/services/feedback';
import { alertService } from '@/services/feedback/alertService';
import { useAuthStore } from '@/store/authStore';
import { isRealWorker } from '@/store/signedIn';
import { monthTotals, offlineMapsDetail, offlineMapsMessage } from './profileRules';

export type ProfileState = ReturnType<typeof useProfile>;

export function useProfile() {
  const { copy } = useMobileCopy();
  const user = useAuthStore((session) => session.user);
  const { worker } = useNiche();
  // One flag switches both the server's data and the maps, so neither is enabled for an id that
  // `isRealWorker` turns down.
  const enabled = isRealWorker(useWorkerSession().session.workerId);
  const server = useMobileSessionBootstrap({ enabled, recentEntryLimit: 14, projectLimit: 50 });
  const maps = useOfflineMapStatus({ enabled });
  const isOnline = usePhoneIsOnline();

  const [overlay, setOverlay] = useState<'recovery' | 'support' | 'signOut' | null>(null);
  const [languageChange, setLanguageChange] = useState<'running' | 'failed' | null>(null);
  // Null until the stored setting has been read, which keeps "not known yet" apart from "off".
  const [hasSounds, setSounds] = useState<boolean | null>(null);
  // `void` keeps the promise from being returned, since React would take it for a cleanup.
  useEffect(() => void getUiSoundsEnabled().then(setSounds), []);

  return {
    name: user?.name || copy(worker.singular),
    totals: monthTotals({ ...server, stats: server.myStats, isOnline }),
    overlay,
    setOverlay,
    languageChange,
    hasSounds,
    mapsDetail: offlineMapsDetail(maps.zones, maps.bytes, copy),
    // `running` lasts until the change has settled. A failure stays visible until the next choice
    // replaces it.
    chooseLanguage(language: Language) {
      setLanguageChange('running');
      changeLanguage(language).then(
        () => setLanguageChange(null),
        () => setLanguageChange('failed'),
      );
    },
    switchSounds(isOn: boolean) {
      // The switch moves at once and does not wait until the setting is stored.
      setSounds(isOn);
      void setUiSoundsEnabled(isOn);
    },
    async fetchMaps() {
      // The alert opens only after the sync has ended, because its result chooses the message.
      void alertService.show({ title: 'Hărți offline', message: offlineMapsMessage(await maps.resync()) });
    },
    askToSignOut() {
      void hapticService.medium();
      setOverlay('signOut');
    },
    /** The tabs lead to the sign-in by themselves once nobody is signed in. */
    signOut: () => void useAuthStore.getState().logout(),
  };
}
