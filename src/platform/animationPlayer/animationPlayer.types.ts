import type { Ref } from 'react';

/** A vector animation as design tools export it, in Lottie's format. */
export interface AnimationDocument {
  v: string;
  /** Frames a second. */
  fr: number;
  /** Its first frame, and the one after its last. */
  ip: number;
  op: number;
  w: number;
  h: number;
  nm?: string;
  assets: unknown[];
  layers: unknown[];
}

export interface ColorFilter {
  /** Name of a layer. */
  keypath: string;
  color: string;
}

export interface AnimationPlayerHandle {
  play(startFrame?: number, endFrame?: number): void;
  pause(): void;
  reset(): void;
  resume(): void;
}

export interface AnimationPlayerProps {
  source: AnimationDocument;
  autoPlay?: boolean;
  loop?: boolean;
  speed?: number;
  /** The moment to show, from 0 to 1. */
  progress?: number;
  colorFilters?: ColorFilter[];
  renderMode?: 'AUTOMATIC' | 'HARDWARE' | 'SOFTWARE';
  onAnimationFinish?: (isCancelled: boolean) => void;
  onAnimationLoop?: () => void;
  style?: { width: `${number}%`; height: `${number}%` };
  ref?: Ref<AnimationPlayerHandle>;
}
