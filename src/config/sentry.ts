import { type CrashEvent, crashReporting } from '#platform/crashReporting';
import { device } from '#platform/device';
import { attempt } from '@/utils/attempt';
import { resolvePublicEnvValue } from './buildSettings';
import { redactSecretsDeep } from './redaction';

export { redactSecretsDeep, redactSecretsInString } from './redaction';
export { crashReporting as Sentry };

const ENVIRONMENT = 'production';
const VERSION_WITHOUT_CONFIGURATION = '1.0.0';
/** The phone's own crash client may end the application over an address that it cannot read. */
const USABLE_DSN = /^https?:\/\/\w+(:\w*)?@[^\s/@]+\/\S+$/;
const TAGS_OF_USER = ['companyId', 'userRole', 'tenant.company_id', 'actor.role', 'actor.user_id'];

/** Takes secrets out of everything that an event carries, and never drops one. */
function redactEvent({ sdkProcessingMetadata, ...event }: CrashEvent): CrashEvent {
  const redacted = redactSecretsDeep(event);
  // The client's own working objects: they stay on the phone, and a copy of them would not work.
  return sdkProcessingMetadata === undefined ? redacted : { ...redacted, sdkProcessingMetadata };
}

export function initSentry(): void {
  const dsn = resolvePublicEnvValue('SENTRY_DSN');
  if (!dsn || !USABLE_DSN.test(dsn)) {
    console.warn('[Sentry] No DSN configured - error reporting disabled');
    console.warn('[Sentry] Set EXPO_PUBLIC_SENTRY_DSN for the build to enable it');
    return;
  }
  const version = attempt(() => device.build().version) || VERSION_WITHOUT_CONFIGURATION;
  crashReporting.init({
    dsn,
    environment: ENVIRONMENT,
    release: `orvanta@${version}`,
    tracesSampleRate: 0.1,
    beforeSend: redactEvent,
    beforeBreadcrumb: redactSecretsDeep,
  });
  console.log('[Sentry] Initialized successfully');
}

export function setSentryUser(
  id: string,
  extra?: { companyId?: string; role?: string; [field: string]: unknown },
): void {
  crashReporting.setUser({ id });
  if (extra?.companyId) {
    crashReporting.setTag('companyId', extra.companyId);
    crashReporting.setTag('tenant.company_id', extra.companyId);
  }
  if (extra?.role) {
    crashReporting.setTag('userRole', extra.role);
    crashReporting.setTag('actor.role', extra.role);
  }
  crashReporting.setTag('actor.user_id', id);
  crashReporting.setTag('app.surface', 'mobile');
  crashReporting.setTag('env', ENVIRONMENT);
}

export function clearSentryUser(): void {
  crashReporting.setUser(null);
  for (const tag of TAGS_OF_USER) crashReporting.setTag(tag, undefined);
}
