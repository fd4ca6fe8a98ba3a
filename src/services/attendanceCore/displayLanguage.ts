import { displayLanguage, type Language, mobileLanguageReady } from '@/i18n/language';
import { attendanceCoreModule } from './module';

async function passToAttendanceCore(language: Language): Promise<void> {
  try {
    await attendanceCoreModule.setDisplayLanguage(language);
  } catch (error) {
    console.warn('[i18n] Native notification language could not be updated', error);
  }
}

/** The native attendance core shows notifications of its own. */
export function keepCoreInDisplayLanguage(): void {
  // The language may have been found before anybody listened.
  void mobileLanguageReady.then(() => {
    displayLanguage.subscribe(passToAttendanceCore);
    return passToAttendanceCore(displayLanguage.current());
  });
}
