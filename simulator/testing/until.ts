const PATIENCE_MS = 60_000;
const LOOK_AGAIN_MS = 20;

/** Waits until the check no longer throws, and fails with its last complaint. */
export async function until(check: () => unknown, patienceMs = PATIENCE_MS): Promise<void> {
  const end = performance.now() + patienceMs;
  for (;;) {
    try {
      return void (await check());
    } catch (complaint) {
      if (performance.now() > end) throw complaint;
      await new Promise((look) => setTimeout(look, LOOK_AGAIN_MS));
    }
  }
}
