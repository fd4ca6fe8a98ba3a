/*
 * Derives the explanation with the time at which it is worked out; only a change in one of the
 * four inputs renews it.
 */
import { useMemo } from 'react';
import { clock } from '#platform/clock';
import { deriveWhyNot, type WhyNotExplanation, type WhyNotInput } from '@/services/hours/whyNot';

export function useWhyNot({ permissions, isMocked, nearestSite, projection }: WhyNotInput): WhyNotExplanation {
  return useMemo(
    () => deriveWhyNot({ permissions, isMocked, nearestSite, projection, now: clock.now() }),
    [permissions, isMocked, nearestSite, projection],
  );
}
