/**
 * The session store refuses to start in a build that names no backend. Every test begins with this; a process that a test
 * starts imports it first.
 */
process.env.EXPO_PUBLIC_CONVEX_URL ??= 'https://backend.invalid';

export {};
