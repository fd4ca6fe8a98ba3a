/*
 * Lists the offline map packs stored on the phone, with their zoom range, tiles and size, and lets
 * each be deleted. The heading adds up the sizes of all packs, including those still downloading.
 */
import { phone } from '../links';
import { Card, Lines } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

/**
 * Counts 1024 bytes to the kilobyte and rounds to a whole number, so 1536 bytes read as 2 kB and
 * 500 bytes as 0 kB.
 */
const kilobytes = (bytes: number) => `${Math.round(bytes / 1024)} kB`;

export function MapPacksCard({ act }: CardProps) {
  // Until a list is there the card works with an empty one, which gives a total of 0 kB.
  const packs = useReading(() => phone.mapPacks.list()).value ?? [];
  return (
    <Card title="Offline map" aside={kilobytes(packs.reduce((sum, pack) => sum + pack.completedTileSize, 0))}>
      <Lines
        title="Stored packs"
        none="None. They are fetched on Wi-Fi, with enough battery."
        lines={packs.map(({ id, metadata, minZoom, maxZoom, completedTileCount, completedTileSize, isComplete }) => ({
          key: id,
          title: `${metadata.name ?? metadata.siteId}, ${metadata.tier}`,
          detail: `zoom ${minZoom} to ${maxZoom}, ${completedTileCount} tiles, ${kilobytes(completedTileSize)}`,
          state: isComplete ? 'complete' : 'downloading',
          isGood: isComplete,
          buttons: (
            <button type="button" onClick={() => act(() => phone.mapPacks.delete(id))}>
              Delete
            </button>
          ),
        }))}
      />
    </Card>
  );
}
