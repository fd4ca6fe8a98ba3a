/*
 * Forwards each request about map packs to the phone's service. Nothing is remembered here, so
 * list and status ask the phone anew every time.
 */
import type { MapPacksPort } from '../mapPacks/mapPacks.types';
import type { PhoneLink } from './phoneLink';

export const simulatedMapPacks = (link: () => PhoneLink): MapPacksPort => ({
  setTileCountLimit: (limit) => link().services.mapPacks.setTileCountLimit(limit),
  list: () => link().services.mapPacks.list(),
  status: (id) => link().services.mapPacks.status(id),
  create: (request) => link().services.mapPacks.create(request),
  delete: (id) => link().services.mapPacks.delete(id),
});
