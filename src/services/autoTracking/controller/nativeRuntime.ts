/*
 * Turns one evaluation into the record that configures the native core. The scope of sites is
 * awaited first, because the lifecycle is then normalised against exactly those sites.
 */
import { normalizeAutomationLifecycleWithSites } from '../runtimeWorkSites';
import type { Evaluation } from './evaluation';
import type { EffectiveMode, NativeRuntime } from './nativeConfig';
import { buildWorkSiteScope } from './workSiteScope';

/** How the core is to record the worker, and where. */
export async function describeNativeRuntime(
  { owner, runtime, assignment }: Evaluation,
  health: NativeRuntime['health'],
): Promise<NativeRuntime> {
  const { siteSnapshot, automationLifecycle, runtimePolicyMetadata } = runtime;
  const request = { owner, assignment, siteSnapshot, lifecycle: automationLifecycle, nativeHealth: health };
  const scope = await buildWorkSiteScope(request);
  const lifecycle = normalizeAutomationLifecycleWithSites({
    automationLifecycle,
    runtimePolicyMetadata,
    workSites: scope.sites,
  });
  const mode = effectiveMode(runtime.mode);
  return { owner, runtime, lifecycle, mode, assignmentScopeStatus: assignment.status, scope, health };
}

/**
 * Narrows a free string to the known modes. Null, an empty string and an unknown word come out as
 * 'manual', so an unrecognised value never passes for an automatic mode.
 */
function effectiveMode(mode: string | null): EffectiveMode {
  return mode === 'full_auto' || mode === 'scheduled_auto' || mode === 'semi_auto' ? mode : 'manual';
}
