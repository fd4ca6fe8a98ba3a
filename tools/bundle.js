const { readFileSync, renameSync, rmSync, writeFileSync } = require('node:fs');
const { join, relative } = require('node:path');
const { faultsOfCompiler } = require('./engineCompiler');
const { Advice, filesBelow, fingerprint, installed, main, ROOT, run } = require('./run');

const SOURCES = ['src', 'assets', 'index.ts', 'app.json', 'babel.config.js', 'metro.config.js', 'package-lock.json'];
/** As the bundle's source map names them. */
const FOR_DEVELOPMENT =
  /^\/(simulator|e2e|tools|src\/platform\/(node|web|simulated))\/|^\/src\/.*\.(test|node|web)\.tsx?$/;
const WITH_WORKLETS = /\/node_modules\/react-native-(reanimated|worklets)\//;
/** With this setting the bundler names the compiler that it runs. */
const NAMES_COMPILER = { DEBUG: 'expo:metro:hermes' };
const COMPILER = /Running hermesc: (.*) -emit-binary/;

async function bundle(platform, folder, options = [], settings = {}) {
  const args = ['export', '--platform', platform, '--output-dir', relative(ROOT, folder), ...options];
  const environment = { CI: '1', EXPO_OFFLINE: '1', NODE_ENV: 'production', ...settings };
  const { isGood, output } = await run(installed('expo'), args, environment);
  if (isGood) return output;
  console.error(output);
  throw new Advice('The application could not be bundled: see above.');
}

/** Makes that folder of dist/, unless it is there and the sources are still the same. */
async function bundleOnce(name, ...how) {
  const folder = join(ROOT, 'dist', name);
  const note = `${folder}.sources`;
  const sources = fingerprint(SOURCES);
  try {
    if (readFileSync(note, 'utf8') === sources) return;
  } catch {}
  console.log(`Bundling the application for dist/${name}; the first time that takes a minute ...`);
  const fresh = `${folder}-${process.pid}`;
  try {
    await bundle(how[0], fresh, ...how.slice(1));
    rmSync(note, { force: true });
    rmSync(folder, { recursive: true, force: true });
    renameSync(fresh, folder);
    writeFileSync(note, sources);
  } finally {
    rmSync(fresh, { recursive: true, force: true });
  }
}

const bundleForBrowser = () => bundleOnce('web', 'web');

/** As a phone installs it, but as JavaScript, for tests that run it under Node. */
const bundleForPhone = () =>
  bundleOnce('phone', 'android', ['--no-bytecode', '--source-maps'], {
    EXPO_NO_DOTENV: '1',
    EXPO_PUBLIC_CONVEX_URL: 'https://backend.invalid',
  });

/** Makes dist/android, as an installed application loads it, and holds it to what belongs on a phone. */
async function bundleForAndroid() {
  const folder = join(ROOT, 'dist/android');
  console.log('Bundling the application for Android; that takes a minute ...');
  rmSync(folder, { recursive: true, force: true });
  const output = await bundle('android', folder, ['--source-maps'], NAMES_COMPILER);
  const faults = faultsOfCompiler(COMPILER.exec(output)[1]);
  if (faults.length > 0) throw new Advice(faults.join('\n'));
  const maps = filesBelow(folder).filter((file) => file.endsWith('.map'));
  const sources = maps.flatMap((map) => JSON.parse(readFileSync(map, 'utf8')).sources);
  const strangers = sources.filter((source) => FOR_DEVELOPMENT.test(source) || WITH_WORKLETS.test(source));
  if (strangers.length > 0) throw new Advice(`These must not be in the phone's bundle:\n${strangers.join('\n')}`);
  if (!sources.includes('/index.ts')) throw new Advice('The source map does not tell what is in the bundle.');
}

module.exports = { bundleForBrowser, bundleForPhone };

if (require.main === module) main(bundleForAndroid);
