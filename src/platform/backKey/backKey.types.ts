/** Android's back key. An open dialog takes it before any handler; when no handler takes it, the router goes back. */
export interface BackKeyPort {
  /** Answers its stop. The handler answers whether it took the key; the newest one is asked first. */
  subscribe(handler: () => boolean): () => void;
}
