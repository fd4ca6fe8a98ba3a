/**
 * Translates the messages that ask for an app update before attendance and sync can go on. One
 * needs a value for {{version}}, the minimum to install; the one asking for the latest version
 * takes no value, and the third concerns an APK with the old attendance engine.
 */
export const sessionTexts = {
  'Actualizează aplicația la versiunea minimă {{version}} pentru a continua pontajul și sincronizarea.':
    'Update the app to at least version {{version}} to continue with attendance and sync.',
  'Actualizează aplicația la ultima versiune pentru a continua pontajul și sincronizarea.':
    'Update the app to the latest version to continue with attendance and sync.',

  'Această versiune APK folosește vechiul motor de pontaj. Instalează ultima versiune pentru pontaj nativ.':
    'This APK version uses the old attendance engine. Install the latest version for native attendance.',
} as const;
