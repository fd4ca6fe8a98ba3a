import { attendanceCoreModule } from '../services/attendanceCore';
import { changeLanguage, getCurrentLanguage } from '.';

test('the native attendance core hears every change, and its failure is only a warning', async () => {
  const setDisplayLanguage = jest.spyOn(attendanceCoreModule, 'setDisplayLanguage').mockResolvedValue();
  const warned = jest.spyOn(console, 'warn').mockImplementation();
  await changeLanguage('en');
  expect(setDisplayLanguage).toHaveBeenLastCalledWith('en');
  expect(warned).not.toHaveBeenCalled();
  setDisplayLanguage.mockRejectedValue(new Error('core is gone'));
  await changeLanguage('ro');
  await Promise.resolve();
  expect(getCurrentLanguage()).toBe('ro');
  expect(warned).toHaveBeenCalledTimes(1);
  jest.restoreAllMocks();
});
