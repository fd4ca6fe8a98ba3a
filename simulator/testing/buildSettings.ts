/** Import this first where the session store is needed: it refuses to start in a build that names no backend. */
process.env.EXPO_PUBLIC_CONVEX_URL ??= 'https://backend.invalid';

export {};
