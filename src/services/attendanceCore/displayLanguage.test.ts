/*
 * Changes the real application language while the core's setter and the console are spied on, to
 * see what is passed on and what a refusal leads to.
 */
import { changeLanguage, getCurrentLanguage } from '@/i18n';
import { mobileLanguageReady } from '@/i18n/language';
import { keepCoreInDisplayLanguage } from './displayLanguage';
import { attendanceCoreModule } from './module';

test('the native attendance core hears every change, and its failure is only a warning', async () => {
  const setDisplayLanguage = jest.spyOn(attendanceCoreModule, 'setDisplayLanguage').mockResolvedValue();
  const warned = jest.spyOn(console, 'warn').mockImplementation();
  keepCoreInDisplayLanguage();
  // The subscription is made when this promise resolves, so a change before it could go unheard.
  await mobileLanguageReady;
  await changeLanguage('en');
  expect(setDisplayLanguage).toHaveBeenLastCalledWith('en');
  expect(warned).not.toHaveBeenCalled();
  setDisplayLanguage.mockRejectedValue(new Error('core is gone'));
  await changeLanguage('ro');
  // Gives the caught rejection a turn to reach the warning.
  await Promise.resolve();
  expect(getCurrentLanguage()).toBe('ro');
  expect(warned).toHaveBeenCalledTimes(1);
  jest.restoreAllMocks();
});
