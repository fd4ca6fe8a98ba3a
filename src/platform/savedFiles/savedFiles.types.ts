/** Files that the worker keeps outside the application, at "content://" addresses. */
export interface SavedFilesPort {
  /** Asks the worker where, and makes a new, empty file there. Null when the worker chose nothing. */
  create(fileName: string, mimeType: string): Promise<string | null>;
  write(uri: string, bytes: Uint8Array): Promise<void>;
  /** 0 or null while whoever keeps the file cannot tell. */
  size(uri: string): Promise<number | null>;
  read(uri: string): Promise<Uint8Array>;
  remove(uri: string): Promise<void>;
  /** Hands it to another application; rejects when the phone has none for it. */
  view(uri: string, mimeType: string): Promise<void>;
}
