const { withAndroidManifest, withGradleProperties } = require('expo/config-plugins');

const PUBLIC_SETTING = /^EXPO_PUBLIC_/;
/** The key-value store of Android refuses everything beyond 6 MB unless it is told otherwise. */
const KEY_VALUE_STORE_MB = '64';

const setting = (name) => process.env[name]?.trim() || undefined;

function versionCode(otherwise) {
  const given = setting('ORVANTA_VERSION_CODE') ?? String(otherwise);
  if (!/^[1-9]\d{0,8}$/.test(given))
    throw new Error(`ORVANTA_VERSION_CODE must be a whole number above 0, not "${given}".`);
  return Number(given);
}

function updates() {
  const [url, channel] = [setting('ORVANTA_UPDATES_URL'), setting('ORVANTA_UPDATES_CHANNEL')];
  return url && { url, requestHeaders: channel && { 'expo-channel-name': channel } };
}

const withLargeKeyValueStore = (config) =>
  withGradleProperties(config, (android) => {
    android.modResults.push({ type: 'property', key: 'AsyncStorage_db_size_in_MB', value: KEY_VALUE_STORE_MB });
    return android;
  });

/** Since Android 11 an application sees no mail program unless its manifest asks for one. The template asks for browsers. */
const withMailPrograms = (config) =>
  withAndroidManifest(config, (android) => {
    android.modResults.manifest.queries[0].intent.push({
      action: [{ $: { 'android:name': 'android.intent.action.VIEW' } }],
      data: [{ $: { 'android:scheme': 'mailto' } }],
    });
    return android;
  });

/** app.json, with what a deployment sets in the environment. The README lists the settings. */
module.exports = ({ config }) => {
  const projectId = setting('ORVANTA_PUSH_PROJECT_ID');
  const deployed = {
    ...config,
    android: {
      ...config.android,
      versionCode: versionCode(config.android.versionCode),
      googleServicesFile: setting('ORVANTA_GOOGLE_SERVICES_FILE'),
    },
    updates: updates(),
    extra: {
      ...config.extra,
      eas: projectId && { projectId },
      // A bundle alone would not carry them.
      publicEnvironment: Object.fromEntries(Object.entries(process.env).filter(([name]) => PUBLIC_SETTING.test(name))),
    },
  };
  return withMailPrograms(withLargeKeyValueStore(deployed));
};
