/** Who may open the screens and links that are tools of the technical team, and the kiosk. */
export const INTERNAL_ALLOWED_ROLES: ReadonlySet<string> = new Set(['admin', 'manager']);

export const isInternalRole = (role: string | null | undefined): boolean => INTERNAL_ALLOWED_ROLES.has(role ?? '');
