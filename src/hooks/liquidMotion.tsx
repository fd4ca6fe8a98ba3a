/*
 * Decides whether ambient animation may run and shares that decision through a React context. The
 * provider combines the reduced-motion setting, the state of the application and a hardware tier
 * into one memoized object, which components read through the hook. The tier is judged once, when
 * the provider mounts, while the other two inputs can change at any time. The spring table stands
 * apart from this and holds constants only.
 */
import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from 'react';
import { appState } from '#platform/appState';
import { device } from '#platform/device';
import { useReducedMotion } from './useReducedMotion';

export type PerfTier = 'full' | 'static';

export interface LiquidMotionState {
  reducedMotion: boolean;
  appActive: boolean;
  perfTier: PerfTier;
  /** Whether ambient loops may run at all. */
  motionEnabled: boolean;
}

/**
 * These values reach components rendered outside the provider, where motion therefore counts as
 * enabled whatever the phone is like.
 */
const LiquidMotion = createContext<LiquidMotionState>({
  reducedMotion: false,
  appActive: true,
  perfTier: 'full',
  motionEnabled: true,
});

/** Parameters of the springs that the animated pieces share. */
export const SPRINGS = {
  jellyIn: { damping: 18, stiffness: 520, mass: 0.9 },
  jellyOut: { damping: 9, stiffness: 380, mass: 0.9 },
  settle: { damping: 12, stiffness: 260, mass: 1 },
  gentle: { damping: 18, stiffness: 160, mass: 1 },
  snap: { damping: 24, stiffness: 400, mass: 0.8 },
} as const;

const FOUR_GIBIBYTES = 4 * 1024 ** 3;
const OLDEST_SMOOTH_API_LEVEL = 30;

/** Phones with little memory or an old Android get no ambient motion. */
export function resolvePerfTier(): PerfTier {
  try {
    const memory = device.hardware().totalMemoryBytes;
    const apiLevel = device.os().apiLevel;
    // A reading that is not a number never makes a phone weak. 3 GiB with API level 34 gives
    // 'static'; exactly 4 GiB with level 30 gives 'full', as both limits are exclusive.
    const isWeak =
      (typeof memory === 'number' && memory < FOUR_GIBIBYTES) ||
      (typeof apiLevel === 'number' && apiLevel < OLDEST_SMOOTH_API_LEVEL);
    return isWeak ? 'static' : 'full';
  } catch {
    // If the hardware cannot be read at all, the phone keeps full motion.
    return 'full';
  }
}

export function LiquidMotionProvider({ children }: { children: ReactNode }) {
  const reducedMotion = useReducedMotion();
  // At mount only 'background' counts as inactive; after that, only a change to 'active' counts as
  // active.
  const [appActive, setAppActive] = useState(() => appState.current() !== 'background');
  const [perfTier] = useState(resolvePerfTier);

  useEffect(() => appState.subscribe((state) => setAppActive(state === 'active')), []);

  // The object keeps its identity until one of its three inputs changes, so a render of the
  // provider alone does not re-render the consumers.
  const state = useMemo(
    () => ({ reducedMotion, appActive, perfTier, motionEnabled: appActive && !reducedMotion && perfTier === 'full' }),
    [reducedMotion, appActive, perfTier],
  );
  return <LiquidMotion value={state}>{children}</LiquidMotion>;
}

export function useLiquidMotion(): LiquidMotionState {
  return useContext(LiquidMotion);
}
