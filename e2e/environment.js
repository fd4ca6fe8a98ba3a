const { TestEnvironment } = require('jest-environment-node');

/** A test that waited in vain says only for what: what the phone showed instead explains it. */
module.exports = class extends TestEnvironment {
  async handleTestEvent(event) {
    if (event.name === 'test_fn_failure') await this.global.tellWhatPhoneShows?.(event.test.name);
  }
};
