/**
 * Checks a generated Android project for what would stop its build or spoil the application on a
 * phone, and returns each finding as a sentence. The exported function reads the manifest, the
 * Gradle properties and the main activity, and joins the lists of the separate checks; an empty
 * list means that no fault was found. The checks of patches and modules look at the repository
 * instead of the generated folder, so the packages must be installed before. Much is matched as
 * text, so the order of attributes and the line breaks in the generated files matter.
 */
const { spawnSync } = require('node:child_process');
const { existsSync, readdirSync, readFileSync } = require('node:fs');
const { basename, dirname, join, relative } = require('node:path');
const { filesBelow, installed, ROOT } = require('./run');

/** What each port needs. Android refuses an undeclared permission without asking the worker. */
const PERMISSIONS = {
  backgroundTasks: ['WAKE_LOCK'],
  attendanceCore: [
    'FOREGROUND_SERVICE',
    'FOREGROUND_SERVICE_LOCATION',
    'RECEIVE_BOOT_COMPLETED',
    'SCHEDULE_EXACT_ALARM',
  ],
  haptics: ['VIBRATE'],
  http: ['INTERNET'],
  location: ['ACCESS_BACKGROUND_LOCATION', 'ACCESS_COARSE_LOCATION', 'ACCESS_FINE_LOCATION'],
  camera: ['CAMERA'],
  motion: ['ACTIVITY_RECOGNITION', 'HIGH_SAMPLING_RATE_SENSORS'],
  network: ['ACCESS_NETWORK_STATE'],
  nfc: ['NFC'],
  notifications: ['POST_NOTIFICATIONS'],
  permissions: ['RECORD_AUDIO'],
  phoneSettings: ['REQUEST_IGNORE_BATTERY_OPTIMIZATIONS'],
};
/** Libraries would bring them along; the store allows the first only to galleries. */
const UNWANTED_PERMISSIONS = ['READ_MEDIA_IMAGES', 'SYSTEM_ALERT_WINDOW'];
/** Of these the application asks whether they can be opened. */
const ASKED_LINKS = ['https', 'mailto'];

/**
 * The names with device_ stand for the storage that is readable before the phone is first
 * unlocked; excluding the plain ones does not cover it.
 */
const COPIED_DOMAINS = [
  'root',
  'file',
  'database',
  'sharedpref',
  'external',
  'device_root',
  'device_file',
  'device_database',
  'device_sharedpref',
];

const NAMED_FILE = /@((?:drawable|mipmap|raw|xml)\/\w+)/g;
/** Gradle merges the resources of libraries into the application's. */
const OF_APP_COMPAT = /\/abc_/;

/** "res/drawable-hdpi/logo.9.png" is "drawable/logo". */
const resourceOf = (file) => `${basename(dirname(file)).split('-')[0]}/${basename(file).split('.')[0]}`;

/**
 * Qualifiers such as "-hdpi" are dropped, so a resource counts as present if it exists in at least
 * one variant.
 */
function missingResources(main) {
  const files = filesBelow(main);
  const present = new Set(files.map(resourceOf));
  return files
    .filter((file) => file.endsWith('.xml'))
    .flatMap((file) =>
      [...readFileSync(file, 'utf8').matchAll(NAMED_FILE)]
        .filter(([, resource]) => !present.has(resource) && !OF_APP_COMPAT.test(resource))
        .map(([name]) => `${relative(main, file)} names ${name}, which is missing.`),
    );
}

function faultsOfManifest(manifest) {
  // A tag with tools:node="remove" takes a permission away, so it does not count as a declaration.
  const declared = (manifest.match(/<uses-permission [^>]*>/g) ?? []).filter(
    (tag) => !tag.includes('tools:node="remove"'),
  );
  const isDeclared = (name) => declared.some((tag) => tag.includes(`"android.permission.${name}"`));
  // Absence is not enough, because a library's manifest could still bring the permission in when
  // they are merged. The removal must be written out, with tools:node right after the name.
  const isBlocked = (name) =>
    !isDeclared(name) && manifest.includes(`"android.permission.${name}" tools:node="remove"`);
  const faults = Object.entries(PERMISSIONS).flatMap(([port, names]) =>
    names
      .filter((name) => !isDeclared(name))
      .map((name) => `The port "${port}" needs ${name}: declare it in app.json.`),
  );
  for (const name of UNWANTED_PERMISSIONS.filter((unwanted) => !isBlocked(unwanted))) {
    faults.push(`A library could declare ${name}: block it in app.json.`);
  }
  // The search is limited to <queries>, as the same scheme in an intent filter would not let the
  // application ask about other ones.
  const queries = manifest.match(/<queries>.*?<\/queries>/gs)?.join() ?? '';
  for (const scheme of ASKED_LINKS.filter((name) => !queries.includes(`android:scheme="${name}"`))) {
    faults.push(`Android would say that no "${scheme}:" link can be opened: name it under <queries> in app.config.js.`);
  }
  if (!/"\.PhoneLockActivity" android:exported="false"/.test(manifest)) {
    faults.push('A manager without a PIN could not leave a kiosk: its question for the phone’s lock is not declared.');
  }
  // Android restarts an activity on a change that configChanges does not list. The three names
  // must stand together in this order, after at least one other.
  if (!/"\.MainActivity" android:configChanges="[^"]*\|fontScale\|density\|fontWeightAdjustment\b/.test(manifest)) {
    faults.push('Camera and gallery would no longer open once the worker has chosen larger letters.');
  }
  if (!manifest.includes('android:allowBackup="false"')) {
    faults.push("Backups are allowed: one worker's attendance could reach another phone.");
  }
  return faults;
}

/** Android copies to a new phone whatever the rules do not exclude, also where backups are not allowed. */
function faultsOfExtraction(main, manifest) {
  // Without the attribute, the path leads to a file that does not exist, so the missing rules are
  // reported as a fault instead of thrown.
  const [, name] = /android:dataExtractionRules="@xml\/(\w+)"/.exec(manifest) ?? [];
  const path = join(main, `res/xml/${name}.xml`);
  const rules = existsSync(path) ? readFileSync(path, 'utf8') : '';
  // Each section is cut out on its own, so that an exclusion under cloud-backup cannot count for
  // device-transfer.
  const areExcluded = (way) => {
    const [, part = ''] = new RegExp(`<${way}>(.*)</${way}>`, 's').exec(rules) ?? [];
    return COPIED_DOMAINS.every((domain) => part.includes(`<exclude domain="${domain}" path="."/>`));
  };
  const isNothingCopied = ['cloud-backup', 'device-transfer'].every(areExcluded);
  return isNothingCopied
    ? []
    : ["A new phone would be given the old one's preferences: see the rules in app.config.js."];
}

/** Gradle compiles the mended source of a library only where it is in place, and not the library's own archive. */
function faultsOfPatches() {
  const { buildFromSource } = require('../package.json').expo.autolinking.android;
  // With --check nothing is changed. Git can undo a patch only where its changes are in the files,
  // so status 0 means that it is applied.
  const isApplied = (patch) =>
    spawnSync('git', ['apply', '--reverse', '--check', join('patches', patch)], { cwd: ROOT }).status === 0;
  return readdirSync(join(ROOT, 'patches')).flatMap((patch) => {
    const library = patch.replace(/\+\d[^+]*$/, '').replace('+', '/');
    const expoModule = join(ROOT, 'node_modules', library, 'expo-module.config.json');
    const hasArchive = existsSync(expoModule) && require(expoModule).android.publication !== undefined;
    return [
      !isApplied(patch) && `node_modules lacks patches/${patch}: run "npm ci".`,
      hasArchive &&
        !buildFromSource.includes(library) &&
        `${library} would be taken as an archive, without its patch: name it under buildFromSource in package.json.`,
    ].filter(Boolean);
  });
}

/** Gradle links what this program finds. Without a class that it names, the application would not be built. */
function faultsOfModules() {
  const args = ['resolve', '--platform', 'android', '--json'];
  const { stdout } = spawnSync(installed('expo-modules-autolinking'), args, { cwd: ROOT, encoding: 'utf8' });
  const projects = JSON.parse(stdout).modules.flatMap((found) => found.projects);
  return readdirSync(join(ROOT, 'modules')).flatMap((name) => {
    const folder = join(ROOT, 'modules', name, 'android');
    // A module that was not found and one that was found without classes both give an empty list,
    // and so the same fault.
    const linked = projects.find(({ sourceDir }) => sourceDir === folder)?.modules ?? [];
    if (linked.length === 0) return `modules/${name} is not linked: see its expo-module.config.json.`;
    const sources = filesBelow(folder).filter((file) => /\.(kt|java)$/.test(file));
    // One from outside may come compiled.
    const isMissing = (path) => sources.length > 0 && !sources.some((file) => file.includes(`/${path}.`));
    // "com.example.LockModule" is looked for as "/com/example/LockModule." among the Kotlin and
    // Java sources.
    return linked
      .filter(({ classifier }) => isMissing(classifier.replaceAll('.', '/')))
      .map(({ classifier }) => `modules/${name} names ${classifier}, which is missing.`);
  });
}

/** They are the template's, but for what app.config.js changes in them. */
function faultsOfBuild(gradleProperties, mainActivity) {
  const faults = [];
  if (!/^reactNativeArchitectures=armeabi-v7a,arm64-v8a$/m.test(gradleProperties)) {
    faults.push('The package would carry other architectures than those of phones.');
  }
  if (!/^expo\.sqlite\.useSQLCipher=true$/m.test(gradleProperties)) {
    faults.push('The databases would not be encrypted: set useSQLCipher in app.json.');
  }
  // Only the text before super.onCreate is searched, so a call to forgetIntent after it does not
  // count. The test for saved state and the call must share a line.
  const [beforeCreation] = mainActivity.split('super.onCreate(');
  if (!/savedInstanceState != null.*forgetIntent\(\)/.test(beforeCreation)) {
    faults.push('An old sign-in link would come back whenever Android has ended the application.');
  }
  if (!/fun onNewIntent\([^}]*setIntent\(intent\)/.test(mainActivity)) {
    faults.push('A link that is opened after Android has ended the application would be lost.');
  }
  if (!/^class PhoneLockActivity : Activity\(\)/m.test(mainActivity)) {
    faults.push('The manifest declares an activity for the phone’s lock that is not there.');
  }
  return faults;
}

/** What would fail the build of a generated project, or the application on a phone, as sentences. */
function faultsOfProject(folder) {
  const main = join(folder, 'app/src/main');
  const gradleProperties = readFileSync(join(folder, 'gradle.properties'), 'utf8');
  const manifest = readFileSync(join(main, 'AndroidManifest.xml'), 'utf8');
  // The folder of the activity follows the application's package name, so the file is found by its
  // own name.
  const [activity] = filesBelow(join(main, 'java')).filter((file) => basename(file) === 'MainActivity.kt');
  return [
    ...missingResources(main),
    ...faultsOfManifest(manifest),
    ...faultsOfExtraction(main, manifest),
    ...faultsOfPatches(),
    ...faultsOfModules(),
    ...faultsOfBuild(gradleProperties, readFileSync(activity, 'utf8')),
  ];
}

module.exports = { faultsOfProject };
