const PUBLIC_SETTING = /^EXPO_PUBLIC_/;

/** app.json, with the public build settings of the environment, which a bundle alone would not carry. */
module.exports = ({ config }) => ({
  ...config,
  extra: {
    ...config.extra,
    publicEnvironment: Object.fromEntries(Object.entries(process.env).filter(([name]) => PUBLIC_SETTING.test(name))),
  },
});
