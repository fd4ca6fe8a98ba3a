export interface Photo {
  /** The "file://" address of a sealed file in the phone's cache: `platform/sealedFiles` opens it. */
  uri: string;
  width: number;
  height: number;
  /** Null where the camera does not tell. */
  mimeType: string | null;
  /** Null unless it was asked for. */
  exif: Record<string, unknown> | null;
}

/** The quality is between 0 and 1. */
export interface CameraPort {
  /**
   * Opens the phone's camera for one picture, at first on the given side. Null when the worker turned back.
   * Fails on a phone without a camera, and without the permission for it.
   */
  takePhoto(options: { quality: number; side?: 'front' | 'back'; exif?: boolean }): Promise<Photo | null>;
  /**
   * Opens the phone's own picker, which needs no permission, and answers the addresses of copies in the cache, sealed as
   * photos are: none when the worker turned back.
   */
  pickPhotos(options: { quality: number; limit: number }): Promise<string[]>;
  /**
   * Android may end the application behind the open camera. Answers once, to the next process, the address of what the
   * worker took there.
   */
  takeLeftPhotos(): Promise<string[]>;
}

/** The phone's own half. It tells the next process nothing of a picture. */
export type PhoneCamera = Omit<CameraPort, 'takeLeftPhotos'>;
