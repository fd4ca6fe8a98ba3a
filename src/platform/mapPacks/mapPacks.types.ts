import type { MapBounds } from '@/utils/mapTiles';

export interface MapPack {
  id: string;
  metadata: Record<string, unknown> | null;
}

export interface MapPackRequest {
  styleUrl: string;
  bounds: MapBounds;
  minZoom: number;
  maxZoom: number;
  metadata: Record<string, unknown>;
}

export interface MapPackStatus {
  completedTileCount: number;
  /** Bytes. */
  completedTileSize: number;
}

/** The parts of the map that the renderer keeps for the time without a network. */
export interface MapPacksPort {
  /** For all packs together. */
  setTileCountLimit(limit: number): Promise<void>;
  list(): Promise<MapPack[]>;
  status(id: string): Promise<MapPackStatus>;
  /** Answers once the pack is known; the renderer downloads it afterwards, by itself. */
  create(request: MapPackRequest): Promise<void>;
  delete(id: string): Promise<void>;
}
