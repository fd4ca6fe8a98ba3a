/** A source that fails, or that this phone lacks, leaves its part at what it says when nothing is known. */
export async function ask<T, Otherwise>(source: () => Promise<T> | T, otherwise: Otherwise): Promise<T | Otherwise> {
  try {
    return await source();
  } catch {
    return otherwise;
  }
}
