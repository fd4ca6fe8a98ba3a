/*
 * Gathers what the phone tells about the installed build and the running update into one
 * `AppBuildInfo`, and derives labels and the session's device description from it. Texts are
 * trimmed first, and a missing one becomes `unknown` or null, so the functions after it choose by
 * those two marks. The label functions and the device description accept an info already read, and
 * read a new one when called without it.
 */
import { device } from '#platform/device';
import { findConfiguredExtra, toInteger } from '@/config/buildSettings';
import { attempt } from '@/utils/attempt';

export interface AppBuildInfo {
  appVersion: string;
  nativeBuildVersion: string;
  runtimeVersion: string;
  /** Null while the build runs that was installed with the package. */
  updateId: string | null;
  updateChannel: string | null;
  platform: string;
  /** Both codes are null off Android. */
  currentAndroidVersionCode: number | null;
  minimumSupportedAndroidVersionCode: number | null;
  runtimeCompatibility: 'compatible' | 'incompatible' | 'unknown';
  fingerprint: string;
}

/** Describes phone and build to the backend; callers add `deviceId` when they know it. */
export interface WorkerSessionDeviceInfo {
  platform: 'mobile';
  /**
   * The same text as `installedVersionLabel`.
   */
  version: string;
  installedVersionLabel: string;
  /**
   * What `getReleaseTrackLabel` answers, so without a configured label it can be a runtime, an
   * update or a channel.
   */
  otaLabel: string;
  appVersion: string;
  nativeBuildVersion: string;
  runtimeVersion: string;
  updateId: string | null;
  updateChannel: string | null;
  fingerprint: string;
  deviceModel?: string;
  deviceName?: string;
  osName?: string;
  osVersion?: string;
}

/**
 * Stands in for a missing version or platform. The label functions compare with it, so it must not
 * be shown as if it were a version.
 */
const UNKNOWN = 'unknown';
const CHANNEL_HEADER = 'expo-channel-name';

const LABELS = {
  ro: { channel: 'canal', unknownRelease: 'release necunoscuta', unknownVersion: 'versiune necunoscută' },
  en: { channel: 'channel', unknownRelease: 'unknown release', unknownVersion: 'unknown version' },
};

function labelsOf(language: string) {
  return language === 'en' ? LABELS.en : LABELS.ro;
}

/**
 * Null for blank text and for anything that is neither a string nor a finite number. The number 0
 * becomes `0` and is kept.
 */
function toText(value: unknown): string | null {
  if (typeof value === 'number' && Number.isFinite(value)) return String(value);
  return (typeof value === 'string' && value.trim()) || null;
}

/**
 * A missing code on either side gives `unknown`, never `incompatible`. An equal code is enough: 57
 * against 57 is compatible.
 */
function compareVersionCodes(current: number | null, minimum: number | null): AppBuildInfo['runtimeCompatibility'] {
  if (current === null || minimum === null) return 'unknown';
  return current >= minimum ? 'compatible' : 'incompatible';
}

export function getAppBuildInfo(): AppBuildInfo {
  // Each part is read in its own attempt and may be missing, hence the `?.` below; the fields of
  // the other parts are still filled.
  const build = attempt(() => device.build());
  const update = attempt(() => device.update());
  const platform = toText(attempt(() => device.os().name)) ?? UNKNOWN;
  const isAndroid = platform === 'android';

  const appVersion = toText(build?.version) ?? UNKNOWN;
  const nativeBuildVersion = toText(build?.nativeBuildVersion) ?? UNKNOWN;
  const runtimeVersion = toText(update?.runtimeVersion) ?? UNKNOWN;
  const updateId = toText(update?.updateId);
  // The header is asked only when the update names no channel of its own.
  const updateChannel = toText(update?.channel) ?? toText(update?.requestHeaders?.[CHANNEL_HEADER]);
  // Off Android a build number is not compared with the Android minimum, so both codes stay null
  // and the compatibility is `unknown`.
  const current = isAndroid ? toInteger(nativeBuildVersion) : null;
  const minimum = isAndroid ? toInteger(findConfiguredExtra('minimumSupportedAndroidVersionCode')) : null;

  // The fingerprint keeps six places in fixed order, with a word in place of each missing value,
  // as in `android:1.4.2:57:unknown:pilot:0123456789ab`. Another order or another fallback would
  // give the same build a different fingerprint.
  return {
    appVersion,
    nativeBuildVersion,
    runtimeVersion,
    updateId,
    updateChannel,
    platform,
    currentAndroidVersionCode: current,
    minimumSupportedAndroidVersionCode: minimum,
    runtimeCompatibility: compareVersionCodes(current, minimum),
    fingerprint: [
      platform,
      appVersion,
      nativeBuildVersion,
      runtimeVersion,
      updateChannel ?? 'no-channel',
      updateId?.slice(0, 12) ?? 'embedded',
    ].join(':'),
  };
}

export function getAppBuildFingerprint(): string {
  return getAppBuildInfo().fingerprint;
}

export function getReleaseTrackLabel(info: AppBuildInfo = getAppBuildInfo(), language = 'ro'): string {
  // A configured text wins over all that the phone tells, the tag before the label. After it come
  // the runtime, the first eight characters of the update id, and the channel.
  const configured = toText(findConfiguredExtra('otaVersionTag')) ?? toText(findConfiguredExtra('otaLabel'));
  if (configured) return configured;
  if (info.runtimeVersion !== UNKNOWN) return `runtime ${info.runtimeVersion}`;
  if (info.updateId) return `upd ${info.updateId.slice(0, 8)}`;
  const labels = labelsOf(language);
  return info.updateChannel ? `${labels.channel} ${info.updateChannel}` : labels.unknownRelease;
}

export function getInstalledReleaseLabel(info: AppBuildInfo = getAppBuildInfo(), language = 'ro'): string {
  // The native build number is preferred: 57 and 1.4.2 give `v57`, and `v1.4.2` appears only when
  // the number is unknown.
  const version = [info.nativeBuildVersion, info.appVersion].find((candidate) => candidate !== UNKNOWN);
  return `${version ? `v${version}` : labelsOf(language).unknownVersion} • ${getReleaseTrackLabel(info, language)}`;
}

export function getWorkerSessionDeviceInfo(info: AppBuildInfo = getAppBuildInfo()): WorkerSessionDeviceInfo {
  // No language is passed, so the labels sent are in Romanian whatever the screen shows.
  const label = getInstalledReleaseLabel(info);
  const hardware = attempt(() => device.hardware());
  const os = attempt(() => device.os());
  // Null marks what the phone did not tell; such keys are filtered out below, so that they are
  // absent and not sent as null.
  const optional = {
    deviceModel: toText(hardware?.modelName),
    deviceName: toText(hardware?.deviceName),
    osName: toText(os?.name),
    osVersion: toText(os?.version),
  };
  return {
    platform: 'mobile',
    version: label,
    installedVersionLabel: label,
    otaLabel: getReleaseTrackLabel(info),
    appVersion: info.appVersion,
    nativeBuildVersion: info.nativeBuildVersion,
    runtimeVersion: info.runtimeVersion,
    updateId: info.updateId,
    updateChannel: info.updateChannel,
    fingerprint: info.fingerprint,
    ...Object.fromEntries(Object.entries(optional).filter(([, text]) => text !== null)),
  };
}
