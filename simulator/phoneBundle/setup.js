const { bundleForPhone } = require('../../tools/bundle');

/** Once, before any test runs the phone's bundle. */
module.exports = bundleForPhone;
