import { offerBackKey } from '../simulated/backKey';
import { phoneLink } from './phoneLink';

/** In a browser a dialog knows the key "Escape" only. */
function closeDialog(): boolean {
  if (!document.querySelector('[aria-modal="true"]')) return false;
  document.dispatchEvent(new KeyboardEvent('keyup', { key: 'Escape' }));
  return true;
}

/** Hands the back key round as Android does: to an open dialog, to the screens, to the router. */
export function showBackKeyToRouter(router: { canGoBack(): boolean; back(): void }): void {
  phoneLink().answer('backKey', () => {
    if (closeDialog() || offerBackKey()) return true;
    if (!router.canGoBack()) return false;
    router.back();
    return true;
  });
}
