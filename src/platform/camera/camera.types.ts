export interface Photo {
  /** A "file://" address in the phone's cache. */
  uri: string;
  width: number;
  height: number;
  exif: Record<string, unknown> | null;
}

export interface CameraPort {
  /**
   * Opens the phone's camera for one picture, at first on the given side; the quality is between 0 and 1. Null when
   * the worker turned back.
   * Fails on a phone without a camera, and without the permission for it.
   */
  takePhoto(options: { quality: number; side?: 'front' | 'back' }): Promise<Photo | null>;
}
