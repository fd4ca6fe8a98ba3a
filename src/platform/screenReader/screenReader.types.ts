export interface ScreenReaderPort {
  isOn(): Promise<boolean>;
  /** Answers its stop, and tells changes only. */
  subscribe(listener: (isOn: boolean) => void): () => void;
}
