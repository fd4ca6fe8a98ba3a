import { readdirSync } from 'node:fs';
import { join } from 'node:path';

/** The others say something of their own. */
const LEADS_ON: Readonly<Record<string, RegExp>> = {
  'automation/status': /^\/automation(-|\/)status$/,
  'invite/unknown': /^\/magic-link$/,
  qa: /^\/(qa)?$/,
};

/** The path of each file under src/app, with something in the place of its parameters. */
export const ROUTES = readdirSync(join(__dirname, '../../src/app'), { recursive: true, encoding: 'utf8' })
  .filter((file) => file.endsWith('.tsx') && !/_layout|\+not-found/.test(file))
  .map((file) => file.replace(/\.tsx$|\([a-z]+\)\/|index/g, ''))
  .map((path) => path.replace('[action]', 'status').replace('[token]', 'unknown'))
  .sort()
  // Opened after the screen that it leads to, a route would seem to have got there at once.
  .sort((one, other) => Number(other in LEADS_ON) - Number(one in LEADS_ON));

export const whereItLeads = (route: string) => LEADS_ON[route] ?? new RegExp(`^/${route}$`);

/** Screens that move on by themselves, also over what was opened meanwhile. */
export const ON_THE_WAY = ['automation-action-route', 'qa-route'];

/** Draws nothing, to have the whole kit in the bundle. */
export const EMPTY_ROUTE = 'ds-catalog';
/** What a route says that is not there, or could not be drawn. */
export const BROKEN = /^(Pagina nu există|A apărut o eroare|Problema persistă)$/;
