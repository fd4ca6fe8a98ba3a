/*
 * Assembles the worker's profile page from its sections and decides which sheet or question lies
 * over it. One profile state feeds the identity, the totals, the settings and the overlays.
 * Sections ask for an overlay by setting its name, and the matching sheet reads that name back, so
 * at most one is open at a time. Signing out passes through such a question before anything is
 * confirmed.
 */
import { useContext } from 'react';
import { ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Button } from '@/components/Button';
import { CompanyName } from '@/components/CompanyName';
import { openScreen } from '@/components/openScreen';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { WorkerErrorBoundary } from '@/components/WorkerErrorBoundary';
import { useMobileCopy } from '@/i18n';
import { getAppBuildInfo, getInstalledReleaseLabel } from '@/services/foundation/buildInfo';
import { RecoveryStatusSheet } from '../recovery/RecoveryStatusSheet';
import { getWorkerTabBarHeight, TopBannerOffsetContext } from '../tabs/tabMetrics';
import { HelpSection, SupportSheet } from './Help';
import { WorkSection } from './Menu';
import { Identity, MonthSummary, PAGE_PADDING } from './MonthSummary';
import { SettingsSection } from './Settings';
import { SignOutQuestion } from './SignOutQuestion';
import { useProfile } from './useProfile';

/**
 * Keeps the hooks of the content below the boundary, so an error thrown by one of them is caught
 * as well.
 */
export function ProfileScreen() {
  return (
    <WorkerErrorBoundary>
      <ProfileScreenContent />
    </WorkerErrorBoundary>
  );
}

function ProfileScreenContent() {
  const { copy, language } = useMobileCopy();
  const { top, bottom } = useSafeAreaInsets();
  const { fontScale } = useWindowDimensions();
  // Called once and handed down, so the settings rows and the overlays below work on the same
  // state.
  const profile = useProfile();
  const build = getAppBuildInfo();
  // Null stands for no overlay, whichever one was open.
  const closeOverlay = () => profile.setOverlay(null);
  // Room for what covers the scrolled content. The bottom is never less than 120: a bar of 84
  // gives 84 + 24 = 108 and so 120, while a bar of 110 gives 134. The top inset is not added here
  // because the outer view already pads for it.
  const clearance = {
    paddingTop: 8 + useContext(TopBannerOffsetContext),
    paddingBottom: Math.max(120, getWorkerTabBarHeight(fontScale, bottom) + 24),
  };
  // The two sheets stay mounted and are switched by visible, whereas the sign-out question is
  // mounted only while asked, so it starts afresh each time. Moving from recovery to support needs
  // no closing first, as the new name replaces the old.
  return (
    <View style={[layout.page, { paddingTop: top }]} testID="profile-screen">
      <ScrollView contentContainerStyle={[styles.content, clearance]}>
        <FontScaleText style={[type.kicker, styles.company]}>
          <CompanyName />
        </FontScaleText>
        <Identity name={profile.name} totals={profile.totals} />
        <MonthSummary totals={profile.totals} />
        <WorkSection />
        <SettingsSection profile={profile} />
        <HelpSection onOpenSupport={() => profile.setOverlay('support')} />
        <Button
          variant="danger"
          icon="log-out-outline"
          label={copy('Ies din cont')}
          onPress={profile.askToSignOut}
          style={styles.signOut}
        />
        <View>
          <FontScaleText style={[type.small, type.centred]}>
            <CompanyName />
            {` · v${build.appVersion === 'unknown' ? '2.0.0' : build.appVersion}`}
          </FontScaleText>
          <FontScaleText style={[type.small, type.centred]}>{getInstalledReleaseLabel(build, language)}</FontScaleText>
        </View>
      </ScrollView>
      <RecoveryStatusSheet
        visible={profile.overlay === 'recovery'}
        onClose={closeOverlay}
        onOpenHours={() => {
          // Without this the overlay would still be set to 'recovery' after leaving for the hours
          // screen, and the sheet could be waiting on return.
          closeOverlay();
          openScreen('/ore');
        }}
        onOpenSupport={() => profile.setOverlay('support')}
      />
      <SupportSheet visible={profile.overlay === 'support'} onClose={closeOverlay} />
      {profile.overlay === 'signOut' && <SignOutQuestion onClose={closeOverlay} onConfirm={profile.signOut} />}
    </View>
  );
}

/**
 * The side padding has to be the constant that MonthSummary subtracts when it estimates its width.
 */
const styles = StyleSheet.create({
  content: { gap: 14, paddingHorizontal: PAGE_PADDING },
  company: { marginTop: 12, letterSpacing: 1.2, textTransform: 'uppercase' },
  signOut: { marginTop: 10 },
});
