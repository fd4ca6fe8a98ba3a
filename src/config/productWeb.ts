/*
 * Gives the addresses of the product's web pages; a setting replaces the whole address, path
 * included, and is not joined to the default host.
 */
import { resolvePublicEnvValue } from './buildSettings';

const PRODUCT_WEB = 'https://orvanta.ro';

export function getTrackingHealthHelpHost(): string {
  return resolvePublicEnvValue('TRACKING_HEALTH_HELP_BASE_URL') ?? PRODUCT_WEB;
}

/** Where the newest application package can be downloaded. */
export function getApkDownloadUrl(): string {
  return resolvePublicEnvValue('ANDROID_APK_DOWNLOAD_URL') ?? `${PRODUCT_WEB}/download`;
}

export function getPrivacyPolicyUrl(): string {
  return resolvePublicEnvValue('PRIVACY_POLICY_URL') ?? `${PRODUCT_WEB}/privacy`;
}
