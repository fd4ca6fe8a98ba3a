import { logStartupError } from '@/services/foundation/startupCrashLogger';
import type { AuthState } from '@/store/authStore';
import { type Effect, Effects } from '@/utils/effects';
import type { NavigationState } from '../navigation';
import type { StartupHandoff } from '../startupHandoff';

/** What the root navigator shows at the moment. */
export interface ShellView {
  session: AuthState;
  /** False while the brand screen or the update gate takes the place of the screens. */
  hasScreens: boolean;
  pathname: string | null;
  navigation: NavigationState | null;
  handoff: StartupHandoff | null;
}

export type StartupEffect = Effect<ShellView>;

/** Runs the effects as long as the application is open. */
export class StartupEffects extends Effects<ShellView> {
  constructor(effects: readonly StartupEffect[]) {
    super(effects, (effect, error) => logStartupError('startup_effect_failed', error, { effect }));
  }
}
