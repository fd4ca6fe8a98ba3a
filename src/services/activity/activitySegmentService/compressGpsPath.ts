interface Point {
  lat: number;
  lng: number;
}

const METRES_PER_DEGREE = (6_371_000 * Math.PI) / 180;

/** Metres from the stretch between two points, which is short enough for the earth to count as flat. */
export function perpendicularDistance(point: Point, from: Point, to: Point): number {
  const metresPerDegreeEast = METRES_PER_DEGREE * Math.cos((((from.lat + to.lat) / 2) * Math.PI) / 180);
  const offsetOf = ({ lat, lng }: Point) =>
    [(lng - from.lng) * metresPerDegreeEast, (lat - from.lat) * METRES_PER_DEGREE] as const;
  const [[x, y], [dx, dy]] = [offsetOf(point), offsetOf(to)];
  const squaredLength = dx * dx + dy * dy;
  const along = squaredLength === 0 ? 0 : Math.min(1, Math.max(0, (x * dx + y * dy) / squaredLength));
  return Math.hypot(x - along * dx, y - along * dy);
}

/** Douglas-Peucker, with a stack of its own: a whole shift's path would overflow the engine's. */
export function compressGpsPath<T extends Point>(points: readonly T[], epsilonM = 5): T[] {
  const kept = new Set([0, points.length - 1]);
  const ranges: [start: number, end: number][] = [[0, points.length - 1]];
  for (let range = ranges.pop(); range; range = ranges.pop()) {
    const [start, end] = range;
    let farthest = { index: -1, distance: Math.max(0, epsilonM) };
    for (let index = start + 1; index < end; index += 1) {
      const distance = perpendicularDistance(points[index]!, points[start]!, points[end]!);
      if (distance > farthest.distance) farthest = { index, distance };
    }
    if (farthest.index < 0) continue;
    kept.add(farthest.index);
    ranges.push([start, farthest.index], [farthest.index, end]);
  }
  return points.filter((_, index) => kept.has(index));
}
