// A `require` of the package itself would bring its other form into the bundle, and its views cannot be registered twice.
export { OfflineManager } from '@maplibre/maplibre-react-native';
