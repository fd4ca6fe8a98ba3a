const { Advice } = require('./run');

const isSafe = (address) => /^https:\/\/./.test(address);

/** Without an address the application would end at its start, and Android lets it send nothing in clear text. */
function requireBackendAddress() {
  const [address, ofRecovery] = ['EXPO_PUBLIC_CONVEX_URL', 'EXPO_PUBLIC_PRODUCTION_CONVEX_URL'].map(
    (name) => process.env[name]?.trim() ?? '',
  );
  if (!isSafe(address)) {
    throw new Advice(
      "A release needs the backend's address: set EXPO_PUBLIC_CONVEX_URL (https://…) in the environment or in .env.",
    );
  }
  if (ofRecovery && !isSafe(ofRecovery)) {
    throw new Advice(
      'Recovery copies need a safe way, too: EXPO_PUBLIC_PRODUCTION_CONVEX_URL must begin with https://.',
    );
  }
}

module.exports = { requireBackendAddress };
