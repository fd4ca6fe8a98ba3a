import { PhoneWithBundle } from '@simulator/phoneBundle/phone';
import { portCases } from './ports.cases';

let phone: PhoneWithBundle;
/** The same cases, in the phone's engine: there the bytes that they compare are the application's. */
let cases: typeof portCases;

beforeAll(async () => {
  phone = await PhoneWithBundle.switchOn({ startsApplication: false });
  await phone.open();
  const surroundings = { expect, jest, console: phone.evaluate('console') };
  ({ portCases: cases } = await phone.load<{ portCases: typeof portCases }>(
    'src/platform/ports.cases.ts',
    surroundings,
  ));
});
afterEach(() => {
  const faults = [...phone.faults];
  phone.faults.clear();
  expect(faults).toEqual([]);
});
afterAll(() => phone?.switchOff());

test.each(Object.keys(portCases))('%s', (name) => cases[name]!(phone.ports, phone.control));
