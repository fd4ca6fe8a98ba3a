/*
 * Fills the head of the screen with the site map once `view.position` is known, and until then
 * with a placeholder of the same computed height. `Placeholder` has three outcomes: without a
 * pause it leads to the screen that cures the missing position, after a finished shift it offers
 * to resume work, and in any other pause it offers the rescue check-in. Both components only read
 * `screen`; presses go to the router or to its actions.
 */
import { router } from 'expo-router';
import { useState } from 'react';
import { Dimensions, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { DUTY_TEXTS } from '@/components/pontaj/dutyPrompt';
import { MapHeroPlaceholder } from '@/components/pontaj/MapHeroPlaceholder';
import { INK_DARK_MAP_STYLE, SiteMap } from '@/components/pontaj/SiteMap';
import { GN_ACCENTS } from '@/theme/ink';
import { resolveMapHeight } from '../rules/view';
import type { PontajScreenState } from '../state/usePontajScreen';
import { ModeChip } from './ModeChip';

/**
 * `null` means that the worker has nothing to put right, so the placeholder then gets no press
 * handler.
 */
const CURES = {
  permission: '/permissions-setup',
  location_off: '/permissions-setup',
  consent: '/tracking-consent',
  consent_for_map: '/tracking-consent',
  searching: null,
} as const;

/** Over a map of full height, the status has to clear the tab bar. */
const LIFTED_STATUS = 176;

export function MapHero({ screen }: { screen: PontajScreenState }) {
  const { view, isCheckedIn } = screen;
  const { top, bottom } = useSafeAreaInsets();
  // Read once: a keyboard must not resize the map.
  const [windowHeight] = useState(() => Dimensions.get('window').height);
  const height = resolveMapHeight(windowHeight, view);
  // In the idle automatic view the status is lifted by the inset plus the constant: an inset of 34
  // gives 34 + 176 = 210. The mode chip is left out for a checked-in worker, for whom `ShiftCard`
  // draws its own.
  return (
    <View>
      {view.position ? (
        <SiteMap
          checkInCelebrationKey={screen.celebrationKey}
          distanceM={view.map.distanceM}
          followWorker
          gpsPresentation={view.gps}
          height={height}
          inkHero
          mapStyle={INK_DARK_MAP_STYLE}
          renderNativeMap={screen.isFocused}
          site={view.map.site}
          status={screen.status}
          statusBottomOffset={view.isAutoIdle ? bottom + LIFTED_STATUS : undefined}
          workerLat={view.position.latitude}
          workerLng={view.position.longitude}
        />
      ) : (
        <Placeholder height={height} screen={screen} />
      )}
      {!isCheckedIn && !view.isUnread && (
        <ModeChip dot={GN_ACCENTS.steel} mode={screen.mode} style={[styles.mode, { top: top + 56 }]} />
      )}
    </View>
  );
}

function Placeholder({ screen, height }: { screen: PontajScreenState; height: number }) {
  const { pause, placeholderKind: kind } = screen.view;
  if (!pause) {
    const cure = CURES[kind];
    // It takes both conditions to disable the button: a worker in a shift can't start another, but
    // must still be able to reach the settings.
    return (
      <MapHeroPlaceholder
        actionDisabled={!screen.canStart && !screen.isCheckedIn}
        height={height}
        kind={kind}
        onPress={cure ? () => router.push(cure) : undefined}
      />
    );
  }
  // Here the press records attendance instead of opening settings, so `canStart` alone decides.
  const shared = { kind, height, actionDisabled: !screen.canStart };
  if (screen.view.hasFinished) {
    return (
      <MapHeroPlaceholder
        {...shared}
        onHistoryPress={() => router.push('/attendance-review')}
        onPress={screen.actions.handleCheckIn}
        pausedActionLabel={DUTY_TEXTS.resume}
        pausedMessage="Ai încheiat tura, iar telefonul nu te mai pontează singur. Te întorci la lucru? Apasă „Reiau munca”."
        privacyPaused
      />
    );
  }
  // During an open shift no press handler is passed, so the rescue can't begin a second check-in
  // on top of it.
  return (
    <MapHeroPlaceholder
      {...shared}
      onHistoryPress={() => router.push('/attendance-review')}
      onPress={screen.isCheckedIn ? undefined : screen.actions.handleManualNoGpsRescue}
      pausedActionLabel={screen.rescueLabel}
      pausedMessage={pause.body}
      privacyPaused
    />
  );
}

const styles = StyleSheet.create({ mode: { position: 'absolute', left: 14 } });
