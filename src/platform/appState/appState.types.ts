/**
 * Defines three application states and a subscription that returns its own cancellation.
 */
export type AppStateName = 'active' | 'inactive' | 'background';

export interface AppStatePort {
  current(): AppStateName;
  subscribe(listener: (state: AppStateName) => void): () => void;
}
