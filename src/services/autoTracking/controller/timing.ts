/*
 * Settles the timing values and the candidate policy by calling the feature flag getters once,
 * while the module loads; importers share these results, and a flag that changes later is not
 * picked up.
 */
import {
  getAutoCheckinCandidatePolicy,
  getAutoCheckinCheckInDwellMs,
  getAutoCheckinOutsideConsecutiveThreshold,
  getAutoCheckinOutsideMinDurationMs,
  getAutoCheckinPostCheckoutConfirmationMs,
  getAutoCheckinSiteSwitchCooldownMs,
} from '@/config/featureFlags';

/** How long the native core waits before it decides; part of the build. */
export const CORE_TIMING = {
  checkInDwellMs: getAutoCheckinCheckInDwellMs(),
  outsideConsecutiveThreshold: getAutoCheckinOutsideConsecutiveThreshold(),
  outsideMinDurationMs: getAutoCheckinOutsideMinDurationMs(),
  siteSwitchCooldownMs: getAutoCheckinSiteSwitchCooldownMs(),
  postCheckoutConfirmationMs: getAutoCheckinPostCheckoutConfirmationMs(),
};

/**
 * Also read at load, so it stays the same for as long as this module instance lives.
 */
export const geofenceCandidatePolicy = getAutoCheckinCandidatePolicy();
