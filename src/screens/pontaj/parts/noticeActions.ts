/*
 * Builds the list of buttons for the notice that `ReadyCard` shows in the automatic modes. The
 * manual action and the history are always present; the others depend on what `view.automatic`
 * offers. Labels are written in the source language and translated together in the last step.
 */
import { router } from 'expo-router';
import { links } from '#platform/links';
import type { RecoveryNoticeAction } from '@/components/pontaj/PontajRecoveryNotice';
import { copy } from '@/i18n';
import { batteryOptimizationService } from '@/services/autoTracking/batteryOptimizationService';
import { WEAK_ACCURACY_M } from '../state/actions';
import { tell } from '../state/alerts';
import type { PontajScreenState } from '../state/usePontajScreen';

/**
 * The rejection is caught here and told to the worker, as the press handler itself waits for
 * nothing.
 */
const openBatterySettings = () =>
  batteryOptimizationService
    .openBatterySettings()
    .catch(() => tell('Setări indisponibile', 'Nu am putut deschide setările de optimizare baterie acum.'));

const openGuide = (url: string) =>
  links.open(url).catch(() => tell('Ghid indisponibil', 'Nu am putut deschide ghidul de remediere acum.'));

/** First the way to record the hours now, then the ways to the cure. */
export function listNoticeActions(screen: PontajScreenState): RecoveryNoticeAction[] {
  const { view, actions, isRescueAllowed, rescueLabel, canStart, isCheckingIn } = screen;
  const { offersConsent, offersPermissions, offersBattery, guideUrl } = view.automatic;
  // A cure that doesn't apply leaves `false` in its slot, which keeps the order of the list
  // readable in one place.
  const all: (RecoveryNoticeAction | false)[] = [
    {
      key: 'manual',
      label: rescueLabel,
      // The same button takes one of two ways: with `isRescueAllowed` an ordinary check-in that
      // passes `WEAK_ACCURACY_M` as its `weakestM`, otherwise the check-in without GPS.
      onPress: () =>
        isRescueAllowed ? actions.handleCheckIn({ weakestM: WEAK_ACCURACY_M }) : actions.handleManualNoGpsRescue(),
      disabled: !canStart,
      isBusy: isCheckingIn,
    },
    { key: 'history', label: 'Istoric și verificări', onPress: () => router.push('/attendance-review') },
    offersConsent && {
      key: 'consent',
      label: 'Reconfirmă consimțământ',
      onPress: () => router.push('/tracking-consent'),
    },
    offersPermissions && {
      key: 'permissions',
      label: 'Verifică permisiuni',
      onPress: () => router.push('/permissions-setup'),
    },
    offersBattery && { key: 'battery', label: 'Setări baterie', onPress: openBatterySettings },
    guideUrl !== null && { key: 'guide', label: 'Ghid remediere', onPress: () => openGuide(guideUrl) },
  ];
  // Drops the `false` slots and translates in the same pass, `rescueLabel` included.
  return all.flatMap((action) => (action ? { ...action, label: copy(action.label) } : []));
}
