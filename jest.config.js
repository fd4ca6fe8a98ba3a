// Not the time of the work sites, which must show wherever a phone or a developer is.
process.env.TZ = 'UTC';

const untranspiled = [
  'react-native',
  '@react-native',
  '@react-native-community',
  'expo',
  '@expo',
  '@expo-google-fonts',
  'react-navigation',
  '@react-navigation',
  '@sentry/react-native',
  'native-base',
  'react-native-svg',
  '@noble',
  'convex',
  'fflate',
  'geojson-vt',
].join('|');

const shared = {
  // Each look into a test's own global scope costs 200 ns. Not for names that tests replace, such as Date, nor for such that
  // a module declares anew, such as Map.
  sandboxInjectedGlobals: ['Math', 'Number', 'Object', 'Array', 'JSON', 'String'],
  setupFiles: ['<rootDir>/simulator/testing/buildSettings.ts'],
  moduleNameMapper: {
    '^#platform/(.*)$': '<rootDir>/src/platform/$1/$1.node.ts',
    '^@/(.*)$': '<rootDir>/src/$1',
    '^@simulator/(.*)$': '<rootDir>/simulator/$1',
  },
  transformIgnorePatterns: [
    `/node_modules/(?!(.pnpm/)?(${untranspiled}))`,
    '/node_modules/react-native-reanimated/plugin/',
  ],
};

module.exports = {
  // Tests start processes and browsers of their own beside them: one for each core would only make them wait.
  maxWorkers: '75%',
  // It ends what hangs. How long a test takes depends on what else the machine does.
  testTimeout: 900_000,
  projects: [
    {
      ...shared,
      displayName: 'services',
      preset: 'jest-expo/node',
      testMatch: ['<rootDir>/src/**/*.test.ts', '<rootDir>/simulator/!(kit)/**/*.test.ts'],
      testPathIgnorePatterns: ['/node_modules/', '/(stories|phoneBundle)/', '\\.native\\.test\\.ts$'],
    },
    {
      ...shared,
      displayName: 'phone',
      preset: 'jest-expo/node',
      testMatch: ['<rootDir>/simulator/phoneBundle/**/*.test.ts', '<rootDir>/src/**/*.native.test.ts'],
      globalSetup: '<rootDir>/simulator/phoneBundle/setup.js',
    },
    {
      ...shared,
      displayName: 'disorder',
      preset: 'jest-expo/node',
      testMatch: ['<rootDir>/simulator/stories/**/*.test.ts'],
    },
    {
      ...shared,
      displayName: 'screens',
      preset: 'jest-expo/android',
      resolver: 'react-native-worklets/jest/resolver',
      setupFilesAfterEnv: ['<rootDir>/simulator/testing/patientScreens.ts'],
      testMatch: ['<rootDir>/src/**/*.test.tsx'],
    },
    {
      ...shared,
      displayName: 'browser',
      preset: 'jest-expo/node',
      testMatch: ['<rootDir>/e2e/**/*.test.ts', '<rootDir>/simulator/kit/**/*.test.ts'],
      globalSetup: '<rootDir>/e2e/setup.js',
      testEnvironment: '<rootDir>/e2e/environment.js',
    },
  ],
};
