import { resolvePublicEnvValue } from './buildSettings';

/** Where workers reach the maker of the application; each deployment names its own. */
export const supportEmail = () => resolvePublicEnvValue('SUPPORT_EMAIL') ?? 'contact@orvanta.ro';
export const supportPhone = () => resolvePublicEnvValue('SUPPORT_PHONE') ?? '+40 700 000 000';
