export type * from './mapView.types';
export { MapView } from './Renderer.native';
