import type { MapPacksPort } from './mapPacks.types';
import type * as Renderer from './offlineManager.native';

export type * from './mapPacks.types';

// The renderer starts when it is loaded, which a process without a screen has no use for.
const manager = () => (require('./offlineManager.native') as typeof Renderer).OfflineManager;
const ignore = () => undefined;

export const mapPacks: MapPacksPort = {
  setTileCountLimit: async (limit) => manager().setTileCountLimit(limit),
  list: async () => (await manager().getPacks()).map(({ id, metadata }) => ({ id, metadata: metadata ?? null })),
  status: async (id) => (await manager().getPack(id)).status(),
  async create({ styleUrl, ...area }) {
    await manager().createPack({ mapStyle: styleUrl, ...area }, ignore, ignore);
  },
  delete: async (id) => manager().deletePack(id),
};
