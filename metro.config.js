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

// Every release passes here, whether Gradle builds it or it is exported as an update.
const { getTransformOptions } = config.transformer;
config.transformer.getTransformOptions = (entries, options, ...rest) => {
  if (options.platform === 'android' && !options.dev) requireBackendAddress();
  return getTransformOptions(entries, options, ...rest);
};

module.exports = config;
