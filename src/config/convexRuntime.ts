import { readBuildExtra, readEnvironmentSetting, resolvePublicEnvValue } from './buildSettings';

export interface ConvexUrlResolution {
  /** Without a trailing slash: callers append their paths. */
  convexUrl: string;
  source: 'build_setting' | 'build_extra';
}

export function resolveConvexUrl(): ConvexUrlResolution {
  const setting = readEnvironmentSetting('CONVEX_URL');
  if (setting) return { convexUrl: setting, source: 'build_setting' };
  const extra = readBuildExtra('CONVEX_URL');
  if (typeof extra === 'string' && extra.trim()) return { convexUrl: extra.trim(), source: 'build_extra' };
  throw new Error(
    '[ConvexRuntime] Missing Convex URL. Configure the build setting CONVEX_URL or the build extra convexUrl.',
  );
}

/** The HTTP actions of a deployment answer on a host of their own. */
export function resolveConvexHttpUrl(): ConvexUrlResolution {
  const resolution = resolveConvexUrl();
  return { ...resolution, convexUrl: resolution.convexUrl.replace('.cloud', '.site') };
}

/** Recovery copies go to the production deployment only. Null while the application talks to another one. */
export function findRecoveryDeploymentUrl(): string | null {
  const production = resolvePublicEnvValue('PRODUCTION_CONVEX_URL') ?? String(readBuildExtra('CONVEX_URL') ?? '');
  const inUse = resolveConvexUrl().convexUrl.replace(/\/$/, '');
  return inUse === production.trim().replace(/\/$/, '') ? inUse : null;
}
