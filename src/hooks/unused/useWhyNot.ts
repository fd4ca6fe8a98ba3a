/*
 * Gives the explanation derived from the worker's permissions, place and projection.
 */
import { useMemo } from 'react';
import { deriveWhyNot, type WhyNotExplanation, type WhyNotInput } from '@/services/hours/unused/whyNot';
import { phoneTime } from '@/utils/time';

export function useWhyNot({ permissions, isMocked, nearestSite, projection }: WhyNotInput): WhyNotExplanation {
  // The time is read only when an input changes, so its mere passing does not renew the
  // explanation.
  return useMemo(
    () => deriveWhyNot({ permissions, isMocked, nearestSite, projection, now: phoneTime.now() }),
    [permissions, isMocked, nearestSite, projection],
  );
}
