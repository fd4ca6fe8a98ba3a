const { withGradleProperties } = require('expo/config-plugins');

const PUBLIC_SETTING = /^EXPO_PUBLIC_/;
/** The key-value store of Android refuses everything beyond 6 MB unless it is told otherwise. */
const KEY_VALUE_STORE_MB = '64';

/** app.json, with the public build settings of the environment, which a bundle alone would not carry. */
module.exports = ({ config }) =>
  withGradleProperties(
    {
      ...config,
      extra: {
        ...config.extra,
        publicEnvironment: Object.fromEntries(
          Object.entries(process.env).filter(([name]) => PUBLIC_SETTING.test(name)),
        ),
      },
    },
    (android) => {
      android.modResults.push({ type: 'property', key: 'AsyncStorage_db_size_in_MB', value: KEY_VALUE_STORE_MB });
      return android;
    },
  );
