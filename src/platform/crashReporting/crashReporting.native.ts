import * as Sentry from '@sentry/react-native';
import type { CrashEvent, CrashReportingPort } from './crashReporting.types';

export type * from './crashReporting.types';

export const crashReporting: CrashReportingPort = {
  init({ beforeSend, beforeBreadcrumb, ...options }) {
    if (!options.dsn) return;
    const clean = <Event extends object>(event: Event) => beforeSend(event as CrashEvent) as unknown as Event;
    Sentry.init({
      ...options,
      beforeSend: clean,
      beforeSendTransaction: clean,
      beforeBreadcrumb: (breadcrumb) => beforeBreadcrumb(breadcrumb as CrashEvent) as Sentry.Breadcrumb,
    });
  },
  setUser: (user) => Sentry.setUser(user),
  setTag: (name, value) => Sentry.setTag(name, value),
  captureException(error, context) {
    Sentry.captureException(error, context as Parameters<typeof Sentry.captureException>[1]);
  },
  captureMessage(message, context) {
    Sentry.captureMessage(message, context as Parameters<typeof Sentry.captureMessage>[1]);
  },
  addBreadcrumb: (breadcrumb) => Sentry.addBreadcrumb(breadcrumb as Sentry.Breadcrumb),
};
