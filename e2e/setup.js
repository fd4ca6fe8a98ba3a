const { bundleForBrowser } = require('../tools/bundle');
const { provideChromium } = require('../tools/chromium');

/** Once, before any browser test runs. */
module.exports = async () => {
  process.env.ORVANTA_CHROMIUM = await provideChromium();
  await bundleForBrowser();
};
