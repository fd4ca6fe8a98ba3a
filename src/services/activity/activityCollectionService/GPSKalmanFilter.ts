/**
 * Blends each position fix into a running estimate, weighted by how uncertain the two are. The
 * estimate carries over from call to call until a reset, and a fix with an earlier timestamp adds
 * no uncertainty.
 */
const MIN_ACCURACY_M = 3;
/** Square metres a second: the worker may be moving at 30 m/s. */
const VARIANCE_GROWTH = 30 * 30;

/** Smooths fixes, with one variance for both directions. */
export class GPSKalmanFilter {
  private estimate: { lat: number; lng: number; variance: number; timestamp: number } | null = null;

  process(lat: number, lng: number, accuracy: number, timestamp: number) {
    // The floor keeps a reported accuracy of 0 from taking all the weight.
    const fixVariance = Math.max(accuracy, MIN_ACCURACY_M) ** 2;
    const earlier = this.estimate;
    let next = { lat, lng, variance: fixVariance, timestamp };
    if (earlier) {
      // With two fixes of 10 m, 1 s apart, this is 100 + 900 = 1000. The gain is 1000 / 1100 =
      // 0.909, and the variance left is 90.9, an accuracy of about 9.53 m.
      const variance = earlier.variance + (Math.max(0, timestamp - earlier.timestamp) / 1000) * VARIANCE_GROWTH;
      const gain = variance / (variance + fixVariance);
      const towards = (from: number, to: number) => from + gain * (to - from);
      next = {
        lat: towards(earlier.lat, lat),
        lng: towards(earlier.lng, lng),
        variance: variance * (1 - gain),
        timestamp,
      };
    }
    this.estimate = next;
    return { lat: next.lat, lng: next.lng, accuracy: Math.sqrt(next.variance) };
  }

  reset(): void {
    this.estimate = null;
  }
}
