import type * as Library from '@sentry/react-native';
import type { CrashEvent, CrashReportingPort } from './crashReporting.types';

export type * from './crashReporting.types';

/** Loading it is an eighth of the application's start, which a build without an address is spared. */
let library: typeof Library | null = null;

export const crashReporting: CrashReportingPort = {
  init({ beforeSend, beforeBreadcrumb, ...options }) {
    if (!options.dsn) return;
    const clean = <Event extends object>(event: Event) => beforeSend(event as CrashEvent) as unknown as Event;
    library = require('@sentry/react-native') as typeof Library;
    library.init({
      ...options,
      beforeSend: clean,
      beforeSendTransaction: clean,
      beforeBreadcrumb: (breadcrumb) => beforeBreadcrumb(breadcrumb as CrashEvent) as Library.Breadcrumb,
    });
  },
  setUser: (user) => library?.setUser(user),
  setTag: (name, value) => library?.setTag(name, value),
  captureException(error, context) {
    library?.captureException(error, context as Parameters<typeof Library.captureException>[1]);
  },
  captureMessage(message, context) {
    library?.captureMessage(message, context as Parameters<typeof Library.captureMessage>[1]);
  },
  addBreadcrumb: (breadcrumb) => library?.addBreadcrumb(breadcrumb as Library.Breadcrumb),
};
