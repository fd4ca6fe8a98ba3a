import { Platform } from 'react-native';

/** Spread into an animation: it then runs beside the application's own thread, which a browser cannot do. */
export const onUiThread = { useNativeDriver: Platform.OS !== 'web' };
