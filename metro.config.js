const { getDefaultConfig } = require('expo/metro-config');
const { requireBackendAddress } = require('./tools/backendAddress');

const config = getDefaultConfig(__dirname);

config.resolver.blockList = [
  // Development tools and tests never reach the phone's bundle, also not by a mistaken import.
  /\/simulator\/.*/,
  /\/e2e\/.*/,
  /\.test\.tsx?$/,
  // The gesture library loads these where it finds them, and the phone's engine keeps half a megabyte for each of
  // their worklets. npm installs them as peers; package.json keeps their native halves out.
  /\/node_modules\/react-native-(reanimated|worklets)\/.*/,
];

const { getTransformOptions } = config.transformer;
config.transformer.getTransformOptions = async (entries, options, ...rest) => {
  // Every release passes here, whether Gradle builds it or it is exported as an update.
  if (options.platform === 'android' && !options.dev) requireBackendAddress();
  const { transform, ...others } = await getTransformOptions(entries, options, ...rest);
  // A module is evaluated where it is first used: that halves what a cheap phone does before the first screen.
  return { ...others, transform: { ...transform, inlineRequires: true } };
};

// Where such an import is passed on at once, it then counts as a "require", for which this package has a second form.
config.resolver.resolveRequest = (context, name, platform) =>
  context.resolveRequest({ ...context, isESMImport: context.isESMImport || name === '@sentry/core' }, name, platform);

module.exports = config;
