const { getDefaultConfig } = require('expo/metro-config');

const config = getDefaultConfig(__dirname);

// Development tools and tests never reach the phone's bundle, also not by a mistaken import.
config.resolver.blockList = [/\/simulator\/.*/, /\/e2e\/.*/, /\.test\.tsx?$/];

module.exports = config;
