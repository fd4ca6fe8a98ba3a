/**
 * Generates the Android project in a temporary workshop folder, checks it, and only then puts it
 * in the place of android/. Packages are installed first, since the generator and the checks use
 * them. Faults are gathered and reported together, and any of them ends the run before the old
 * folder is touched. A trial also tries to bundle with unusable backend addresses, and then stops
 * without replacing anything.
 */
const { cpSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync } = require('node:fs');
const { join, relative, resolve } = require('node:path');
const { faultsOfProject } = require('./androidProject');
const { compilerOfProject, faultsOfCompiler } = require('./engineCompiler');
const { installPackages } = require('./packages');
const { Advice, installed, main, ROOT, run } = require('./run');

/** The template that comes with the package "expo" is that of the next SDK. */
const TEMPLATE = 'expo-template-bare-minimum@56.0.37';
const CONFIGURATION = ['package.json', 'app.json', 'app.config.js', 'assets'];
/** The generator rewrites package.json where it runs, so it runs in a copy. */
const WORKSHOP = join(ROOT, 'dist/prebuild');

async function step(what, ...command) {
  const { isGood, output } = await run(...command);
  if (isGood) return;
  console.error(output);
  throw new Advice(`Could not ${what}: see above.`);
}

async function generate() {
  // A run that was cut short may have left a workshop behind, and an older .tgz in it could be
  // taken for the template below.
  rmSync(WORKSHOP, { recursive: true, force: true });
  mkdirSync(WORKSHOP, { recursive: true });
  for (const name of CONFIGURATION) cpSync(join(ROOT, name), join(WORKSHOP, name), { recursive: true });
  // A link spares copying the packages, and removing the workshop later deletes the link, not what
  // it points to.
  symlinkSync(join(ROOT, 'node_modules'), join(WORKSHOP, 'node_modules'));
  await step('fetch the template', 'npm', ['pack', TEMPLATE, '--prefer-offline', '--pack-destination', WORKSHOP]);

  const template = join(
    WORKSHOP,
    readdirSync(WORKSHOP).find((name) => name.endsWith('.tgz')),
  );
  // A relative path is meant from the repository root, so it is made absolute before it reaches
  // the generator.
  const googleServices = process.env.ORVANTA_GOOGLE_SERVICES_FILE;
  await step(
    'generate the Android project',
    installed('expo'),
    ['prebuild', WORKSHOP, '--platform', 'android', '--template', template, '--no-install'],
    { CI: '1', EXPO_OFFLINE: '1', ORVANTA_GOOGLE_SERVICES_FILE: googleServices ? resolve(ROOT, googleServices) : '' },
  );
  return join(WORKSHOP, 'android');
}

/** Bundles as Gradle does, with an address that is none, or that Android would not let the application reach. */
async function refusesRelease(address) {
  const bundle = ['--bundle-output', join(WORKSHOP, 'refused.js')];
  const args = ['export:embed', '--platform', 'android', '--dev', 'false', '--entry-file', 'index.ts', ...bundle];
  const { isGood, output } = await run(installed('expo'), args, {
    EXPO_NO_DOTENV: '1',
    EXPO_PUBLIC_CONVEX_URL: address,
  });
  // A failure alone proves little, as bundling can fail for other causes; the output must also
  // name the variable.
  return !isGood && output.includes('set EXPO_PUBLIC_CONVEX_URL');
}

/** Makes android/ anew. With --trial the project is only checked, and nothing of it stays. */
main(async () => {
  const isTrial = process.argv.includes('--trial');
  // loadEnvFile throws when the file is missing, and it leaves variables that are already set as
  // they are.
  if (existsSync(join(ROOT, '.env'))) process.loadEnvFile(join(ROOT, '.env'));
  await installPackages();
  console.log('Generating the Android project ...');
  try {
    const project = await generate();
    const faults = [...faultsOfProject(project), ...faultsOfCompiler(compilerOfProject(project))];
    for (const address of isTrial ? ['', 'http://backend.invalid'] : []) {
      if (!(await refusesRelease(address))) faults.push(`A release with the backend "${address}" is not refused.`);
    }
    if (faults.length > 0) throw new Advice(faults.join('\n'));
    if (isTrial)
      return console.log(
        '✓ resources, permissions, backups, patches, native modules, links, architectures, compiler, and the refusal of a release without a safe backend',
      );

    const folder = join(ROOT, 'android');
    // A folder with content cannot be replaced by renaming, so the old one goes first, along with
    // any edits made in it by hand.
    rmSync(folder, { recursive: true, force: true });
    renameSync(project, folder);
    console.log(`It lies in ${relative(process.cwd(), folder)}/. There, ./gradlew assembleRelease builds it.`);
    const unset = ['ORVANTA_GOOGLE_SERVICES_FILE', 'ORVANTA_PUSH_PROJECT_ID'].filter((name) => !process.env[name]);
    if (unset.length > 0) console.log(`No push message will reach this build without ${unset.join(' and ')}.`);
  } finally {
    rmSync(WORKSHOP, { recursive: true, force: true });
  }
});
