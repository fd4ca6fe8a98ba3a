const { mkdirSync, writeFileSync } = require('node:fs');
const { join } = require('node:path');
const {
  AndroidConfig,
  withAndroidManifest,
  withDangerousMod,
  withGradleProperties,
  withMainActivity,
} = require('expo/config-plugins');

const PUBLIC_SETTING = /^EXPO_PUBLIC_/;
const GRADLE_PROPERTIES = {
  /** The key-value store of Android refuses everything beyond 6 MB unless it is told otherwise. */
  AsyncStorage_db_size_in_MB: '64',
  /** Those of phones. The others are for emulators on a computer, and would double the package. */
  reactNativeArchitectures: 'armeabi-v7a,arm64-v8a',
};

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

const withGradleSettings = (config) =>
  withGradleProperties(config, (android) => {
    android.modResults = [
      ...android.modResults.filter(({ key }) => !(key in GRADLE_PROPERTIES)),
      ...Object.entries(GRADLE_PROPERTIES).map(([key, value]) => ({ type: 'property', key, value })),
    ];
    return android;
  });

const IMPORTS = `
import android.content.Intent
import expo.modules.notifications.service.delegates.ExpoNotificationLifecycleListener
`;

const INTENT_KEEPING = `
  private val forgetIntent: () -> Unit = { setIntent(Intent(Intent.ACTION_MAIN)) }

  /** JavaScript hears of a new link only once it listens. While it still starts, it asks for the one that is kept here. */
  override fun onNewIntent(intent: Intent) {
    if (intent.data != null) setIntent(intent)
    if (reactActivityDelegate.onNewIntent(intent)) return
    ExpoNotificationLifecycleListener().onNewIntent(intent)
    super.onNewIntent(intent)
  }

  override fun onDestroy() {
    reactHost.removeBeforeDestroyListener(forgetIntent)
    super.onDestroy()
  }
`;
const INTENT_FORGETTING = `
    // Android brings an activity back with the intent that first started it, which has long been dealt with.
    val isFromHistory = (intent.flags and Intent.FLAG_ACTIVITY_LAUNCHED_FROM_HISTORY) != 0
    if (savedInstanceState != null || isFromHistory) forgetIntent()
    // And JavaScript that is loaded anew would ask for it again.
    reactHost.addBeforeDestroyListener(forgetIntent)
`;

function after(anchor, text, source) {
  if (source.split(anchor).length !== 2) throw new Error(`The template's main activity has changed: no "${anchor}".`);
  return source.replace(anchor, () => anchor + text);
}

const LOCK_IMPORTS = `
import android.app.Activity
import android.app.KeyguardManager
`;

const LOCK_ACTIVITY = `
/** Asks whoever holds the phone for its screen lock. Only this tells a phone without one from a lock that was opened. */
class PhoneLockActivity : Activity() {
  override fun onCreate(savedInstanceState: Bundle?) {
    super.onCreate(savedInstanceState)
    if (savedInstanceState != null) return
    val question = getSystemService(KeyguardManager::class.java).createConfirmDeviceCredentialIntent(null, null)
    if (question == null) answer(RESULT_FIRST_USER) else startActivityForResult(question, 0)
  }

  override fun onActivityResult(requestCode: Int, resultCode: Int, data: Intent?) {
    super.onActivityResult(requestCode, resultCode, data)
    answer(resultCode)
  }

  private fun answer(resultCode: Int) {
    setResult(resultCode)
    finish()
  }
}
`;

const withPhoneLock = (config) =>
  withAndroidManifest(
    withMainActivity(config, (android) => {
      const { modResults } = android;
      modResults.contents =
        after('import android.os.Bundle\n', LOCK_IMPORTS.trimStart(), modResults.contents) + LOCK_ACTIVITY;
      return android;
    }),
    (android) => {
      android.modResults.manifest.application[0].activity.push({
        $: {
          'android:name': '.PhoneLockActivity',
          'android:exported': 'false',
          'android:theme': '@android:style/Theme.Translucent.NoTitleBar',
        },
      });
      return android;
    },
  );

/** A link or a tapped notice reaches JavaScript once, whatever Android has ended meanwhile. */
const withIntentsOnce = (config) =>
  withMainActivity(config, (android) => {
    const { modResults } = android;
    modResults.contents = [
      ['import android.os.Bundle\n', IMPORTS.trimStart()],
      ['class MainActivity : ReactActivity() {\n', `${INTENT_KEEPING.slice(1)}\n`],
      ['override fun onCreate(savedInstanceState: Bundle?) {\n', INTENT_FORGETTING.slice(1)],
    ].reduce((source, [anchor, text]) => after(anchor, text, source), modResults.contents);
    return android;
  });

/** For any other change Android makes the activity anew, and camera and gallery no longer open until the process ends. */
const withLargerLetters = (config) =>
  withAndroidManifest(config, (android) => {
    const { $: activity } = AndroidConfig.Manifest.getMainActivityOrThrow(android.modResults);
    activity['android:configChanges'] += '|fontScale|density|fontWeightAdjustment';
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

/** Each but the last also has a part that can be read before the phone is unlocked for the first time. */
const EVERYTHING = ['root', 'file', 'database', 'sharedpref']
  .flatMap((domain) => [domain, `device_${domain}`])
  .concat('external')
  .map((domain) => `    <exclude domain="${domain}" path="."/>\n`)
  .join('');
const EXTRACTION_RULES = `<?xml version="1.0" encoding="utf-8"?>
<data-extraction-rules>
  <cloud-backup>
${EVERYTHING}  </cloud-backup>
  <device-transfer>
${EVERYTHING}  </device-transfer>
</data-extraction-rules>
`;

/** Since Android 12 a worker's new phone is given what the old one has, also where backups are not allowed. */
const withNothingCopied = (config) =>
  withAndroidManifest(
    withDangerousMod(config, [
      'android',
      (android) => {
        const folder = join(android.modRequest.platformProjectRoot, 'app/src/main/res/xml');
        mkdirSync(folder, { recursive: true });
        writeFileSync(join(folder, 'extraction_rules.xml'), EXTRACTION_RULES);
        return android;
      },
    ]),
    (android) => {
      android.modResults.manifest.application[0].$['android:dataExtractionRules'] = '@xml/extraction_rules';
      return android;
    },
  );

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
  return withIntentsOnce(
    withPhoneLock(withLargerLetters(withMailPrograms(withNothingCopied(withGradleSettings(deployed))))),
  );
};
