/*
 * Gathers the start-up effects into one ordered list and hands it to a StartupEffects, which its
 * owner shows views to and finally stops. Most entries are objects shared by whoever imports them;
 * the route telemetry and the submission sync are made anew by each call, and the two deep link
 * entries are halves of one DeepLinkIntake. The agent's cycle and the field work pages meet in the
 * same agent: wakes of the first set off the second.
 */
import { stopCollectionWhenSignedOut } from './activityEffects';
import { removePlainMedia } from './conversationEffects';
import { DeepLinkIntake } from './deepLinks';
import { removePlainPdf } from './documentEffects';
import { bringAllFieldWork } from './fieldWorkEffects';
import { forgetKioskRoster, watchNobodyAtKiosk } from './kioskEffects';
import { runMobileAgent } from './mobileAgentCycle';
import { followShiftNotices, followTray, presentNotices, registerForPush, wakeByPush } from './notificationEffects';
import { sealPhotosLeft } from './photoEffects';
import { qaLinks } from './qaLinks';
import { releaseHeldPhone } from './restoreEffects';
import { completeHandoff, createRouteTelemetry, followVisibleRoute, giveUpHandoff } from './routeEffects';
import { StartupEffects } from './runner';
import { runSafetyIncidents } from './safetyEffects';
import {
  createNotificationChannels,
  dismissStaleCheckouts,
  finishTrackingStop,
  keepEvidence,
  loadConsent,
  markReady,
  openMobileAgentStorage,
  reportRootNavigator,
  resetBadge,
  synchronise,
  tellWhoLeft,
} from './serviceEffects';
import { createSubmissionSync } from './submissionsEffects';

export type { ShellView, StartupEffects } from './runner';

/** Everything that begins with the application and ends with it, whatever the screen shows. The order counts. */
export function createStartupEffects(openMagicLink: (token: string) => void): StartupEffects {
  // Both halves must come from this one object: the route that followRoute is shown appears in the
  // records of links that intake receives.
  const deepLinks = new DeepLinkIntake(openMagicLink, qaLinks);
  // followRoute stands first and intake near the end, so a link finds the route known and the
  // effects between them begun.
  return new StartupEffects([
    deepLinks.followRoute,
    reportRootNavigator,
    keepEvidence,
    followVisibleRoute,
    completeHandoff,
    giveUpHandoff,
    createRouteTelemetry(),
    loadConsent,
    tellWhoLeft,
    forgetKioskRoster,
    watchNobodyAtKiosk,
    finishTrackingStop,
    releaseHeldPhone,
    synchronise,
    stopCollectionWhenSignedOut,
    resetBadge,
    createNotificationChannels,
    openMobileAgentStorage,
    removePlainMedia,
    removePlainPdf,
    sealPhotosLeft,
    presentNotices,
    dismissStaleCheckouts,
    wakeByPush,
    registerForPush,
    runSafetyIncidents,
    bringAllFieldWork,
    runMobileAgent,
    followShiftNotices,
    followTray,
    createSubmissionSync(),
    deepLinks.intake,
    markReady,
  ]);
}
