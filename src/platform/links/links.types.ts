export interface LinksPort {
  /** The link that started the application, or null. */
  initialUrl(): Promise<string | null>;
  subscribe(listener: (url: string) => void): () => void;
  canOpen(url: string): Promise<boolean>;
  /** Opens a page, a telephone number or another application; fails when nothing answers to it. */
  open(url: string): Promise<void>;
}
