import { device } from '#platform/device';
import { resolvePublicEnvValue, toInteger } from '@/config/buildSettings';
import { getApkDownloadUrl } from '@/config/productWeb';
import { attempt } from '@/utils/attempt';

export interface MandatoryVersionCheck {
  isMandatory: boolean;
  minVersion: number;
  currentVersion: number;
  downloadUrl: string;
}

/** Whether this build is older than the oldest one that may still be used. An unknown version never is. */
export function checkMandatoryVersion(): MandatoryVersionCheck {
  const minVersion = toInteger(resolvePublicEnvValue('MINIMUM_SUPPORTED_ANDROID_VERSION_CODE')) ?? 0;
  const currentVersion = toInteger(attempt(() => device.build().nativeBuildVersion)) ?? 0;
  const isMandatory = minVersion > 0 && currentVersion > 0 && currentVersion < minVersion;
  return { isMandatory, minVersion, currentVersion, downloadUrl: getApkDownloadUrl() };
}
