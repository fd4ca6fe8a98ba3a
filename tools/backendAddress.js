const { Advice } = require('./run');

/** Without it the application would build, install, and end at its start. */
function requireBackendAddress() {
  if (/^https?:\/\/./.test(process.env.EXPO_PUBLIC_CONVEX_URL?.trim() ?? '')) return;
  throw new Advice(
    "A release needs the backend's address: set EXPO_PUBLIC_CONVEX_URL (https://…) in the environment or in .env.",
  );
}

module.exports = { requireBackendAddress };
