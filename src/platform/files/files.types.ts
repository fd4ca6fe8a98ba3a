/** Locations are "file://" addresses; folders end with "/". */
export interface FileStore {
  /** Null where the phone has no folder for documents. */
  documentsDirectory(): string | null;
  exists(uri: string): Promise<boolean>;
  /** With its parents; an existing folder is no error. */
  makeDirectory(uri: string): Promise<void>;
  list(uri: string): Promise<string[]>;
  size(uri: string): Promise<number>;
  readText(uri: string): Promise<string>;
  /** Replaces the whole file; a reader sees the old or the new text, never a part. */
  writeText(uri: string, text: string): Promise<void>;
  readBytes(uri: string, position?: number, length?: number): Promise<Uint8Array>;
  writeBytes(uri: string, bytes: Uint8Array): Promise<void>;
  /** Adds to the end of the file, or begins it. A reader may see a part: move the file once it is whole. */
  appendBytes(uri: string, bytes: Uint8Array): Promise<void>;
  move(from: string, to: string): Promise<void>;
  copy(from: string, to: string): Promise<void>;
  /** A missing file is no error. */
  remove(uri: string): Promise<void>;
}

/** Where an image or a player finds a file of the phone. A browser holds the file's bytes until `release`. */
export interface FileAddress {
  address: string;
  release(): void;
}

export interface FilesPort extends FileStore {
  /** Android empties it when it needs the room. Null where the phone has none. */
  cacheDirectory(): string | null;
  /** The free room of the storage that holds documents and databases. */
  availableBytes(): Promise<number>;
  addressOf(uri: string): Promise<FileAddress>;
}
