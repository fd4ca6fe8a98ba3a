/*
 * Builds the texts and data of notices about geofence events and automatic check-ins and
 * check-outs, and sends nothing itself. The offers carry two buttons, and a tap is matched by
 * `data.type` together with the button's identifier, so NoticeTaps depends on both spellings. What
 * a tap needs later, such as the project or the place, has to travel in `data`, because the tap
 * may come long after the notice was built. The reminders and confirmations have no buttons and
 * just inform.
 */
import { formatHoursMinutes } from '@/utils/gamificationUtils';
import type { PontajNotice } from './notices';
import type { PontajGeofenceEvent, PontajNoticeAction } from './types';

/**
 * The identifiers are the same for all offers, so `data.type` alone tells a confirmed check-in
 * from a confirmed check-out.
 */
const actions = (confirm: string, dismiss: string): PontajNoticeAction[] => [
  { identifier: 'confirm', title: confirm, options: { isAuthenticationRequired: false } },
  { identifier: 'dismiss', title: dismiss, options: { isDestructive: true } },
];

/**
 * A confirming tap acts on the pending suggestion, not on the project and place in `data`.
 */
export const checkInOffer = (projectId: string, projectName: string, location: string): PontajNotice => ({
  title: `Ai ajuns la ${projectName || 'proiect'}!`,
  body: 'Apasa pentru check-in automat sau deschide aplicatia.',
  data: { type: 'geofence_check_in', projectId, location },
  actions: actions('Check-in', 'Mai tarziu'),
});

export const checkOutOffer = (workerId: string, location: string): PontajNotice => ({
  title: 'Ai parasit proiectul',
  body: 'Vrei sa faci check-out acum?',
  data: { type: 'geofence_check_out', workerId, location },
  actions: actions('Check-out', 'Nu acum'),
});

export const transitionOffer = (
  workerId: string,
  { projectId, projectName }: PontajGeofenceEvent,
  location: string,
): PontajNotice => ({
  title: 'Alt proiect detectat',
  body: `Ești acum la ${projectName || 'alt proiect'}. Vrei să faci tranziție?`,
  data: { type: 'geofence_site_transition', workerId, projectId, projectName, location },
  actions: actions('Tranziție', 'Mai târziu'),
});

/**
 * Shares its type with `transitionOffer` but has no confirm button, so a tap on it starts no
 * transition.
 */
export const transitionNotice = (projectName: string): PontajNotice => ({
  title: 'Tranziție automată',
  body: `De la proiect la ${projectName || 'proiect nou'}`,
  data: { type: 'geofence_site_transition' },
});

export const arrivalReminder = (projectName: string): PontajNotice => ({
  title: `Ai ajuns la ${projectName || 'proiect'}`,
  body: `Esti aproape de ${projectName || 'proiect'}. Fa check-in cand esti gata.`,
  data: { type: 'geofence_info', isArrival: true },
});

export const departureReminder = (): PontajNotice => ({
  title: 'Ai parasit proiectul',
  body: 'Nu uita sa faci check-out daca ai terminat ziua.',
  data: { type: 'geofence_info', isArrival: false },
});

export const checkedInNotice = (): PontajNotice => ({
  title: 'Check-in automat',
  body: 'Ai fost pontat automat la proiect.',
  data: { type: 'check_in_confirm' },
});

export const checkedOutNotice = (workedMs: number): PontajNotice => ({
  title: 'Check-out automat',
  body: `Ai terminat ziua. Ore lucrate: ${formatHoursMinutes(workedMs / 3_600_000)}`,
  data: { type: 'check_out_confirm' },
});
