/*
 * Checks which pairs of installed build and configured minimum make an update mandatory, and how
 * the download link ends.
 */
import { phone } from '@simulator/testing/phone';
import { checkMandatoryVersion } from './appVersionGate';

const device = phone.device.state();

// '9-beta' still counts as 9, while 'soon', 0 and a missing value on either side block nobody.
test.each([
  ['8', 8, false],
  ['8', 9, true],
  ['8', '9', true],
  ['8', '9-beta', true],
  ['10', 9, false],
  ['8', 0, false],
  ['8', 'soon', false],
  ['8', undefined, false],
  [null, 9, false],
  ['', 9, false],
])('build %p with the minimum %p: must be replaced: %p', (nativeBuildVersion, minimum, isMandatory) => {
  phone.device.set({
    build: { ...device.build, nativeBuildVersion },
    configurationExtras: [{ minimumSupportedAndroidVersionCode: minimum }],
  });
  // Loads the gate anew for each row, so nothing kept at module load carries over.
  jest.isolateModules(() => {
    const { checkMandatoryVersion: check } = require('./appVersionGate') as typeof import('./appVersionGate');
    expect(check().isMandatory).toBe(isMandatory);
  });
});

test('the download page can be set for a build', () => {
  expect(checkMandatoryVersion().downloadUrl).toMatch(/\/download$/);
});
