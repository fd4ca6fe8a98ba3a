import '@/services/offlineSync/testing/backendAddress';

/** Import this first: it makes the test's backend the deployment with which a phone enrols. */
process.env.EXPO_PUBLIC_PRODUCTION_CONVEX_URL = process.env.EXPO_PUBLIC_CONVEX_URL;
