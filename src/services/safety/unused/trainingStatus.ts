/*
 * Turns one worker's training status into alerts and reminders, without changing what it is given.
 * The validity flags and the two certification lists arrive already judged, so alertsOf only words
 * them, in Romanian and in the order of its checks, not by severity. remindersOf looks at the
 * trainings alone and compares each expiry with the moment it is handed.
 */
import type { OfficeMoment } from '@/utils/time';
import { formatWorkerDate } from '@/utils/workerDate';

interface Certification {
  name: string;
  expiryDate?: number | string;
}

export interface WorkerTrainingStatus {
  status: {
    hasIntroductivGeneral?: boolean;
    hasLaLoculDeMunca?: boolean;
    periodicValid?: boolean;
    periodicExpiringSoon?: boolean;
    periodicExpiresAt?: number | string;
  };
  trainings?: { type: string; expiresAt?: number; workerId: string }[];
  certifications?: { expired?: Certification[]; expiringSoon?: Certification[] };
}

export interface SSMAlert {
  type: string;
  severity: 'critical' | 'warning' | 'info';
  title: string;
  message: string;
  workerId: string;
}

export interface TrainingReminder {
  workerId: string;
  workerName: string;
  type: string;
  expiresAt: number;
  daysRemaining: number;
}

const DAY_MS = 86_400_000;
/**
 * The far end belongs to the window: a training that expires in exactly 30 days is still reported,
 * one that expires a millisecond later is not.
 */
const REMINDED_MS = 30 * DAY_MS;

/**
 * Without a moment, or with 0, the result is empty, and the sentence around it closes without a
 * date.
 */
const onDay = (moment: number | string | undefined) =>
  moment ? ` pe ${formatWorkerDate(moment, { day: '2-digit', month: '2-digit', year: 'numeric' }, 'ro-RO')}` : '';

export function alertsOf({ status, trainings, certifications }: WorkerTrainingStatus, workerId: string): SSMAlert[] {
  const alerts: SSMAlert[] = [];
  const add = (type: string, severity: SSMAlert['severity'], title: string, message: string) =>
    alerts.push({ type, severity, title, message, workerId });

  if (!status.hasIntroductivGeneral) {
    const message = 'Nu poate lucra fără instruire introductiv-generală (Art. 83-89 HG 1425/2006).';
    add('ssm_no_training', 'critical', 'Lipsă instructaj introductiv-general SSM', message);
  }
  if (!status.hasLaLoculDeMunca) {
    const message = 'Nu are instructaj la locul de muncă (Art. 90-94 HG 1425/2006).';
    add('ssm_no_training', 'warning', 'Lipsă instructaj la locul de muncă', message);
  }
  // A false periodicValid alone raises nothing: with no periodic training on record there is none
  // that could have expired.
  if (!status.periodicValid && trainings?.some(({ type }) => type === 'periodic')) {
    const message = 'Instructajul periodic SSM a expirat. Reînnoire necesară (max 6 luni, construcții).';
    add('ssm_training_expired', 'warning', 'Instructaj periodic SSM expirat', message);
  }
  // The flag needs its date, or no alert is added.
  if (status.periodicExpiringSoon && status.periodicExpiresAt) {
    const message = `Instructajul periodic SSM expiră${onDay(status.periodicExpiresAt)}.`;
    add('ssm_training_expiring_soon', 'info', 'Instructaj periodic SSM expiră curând', message);
  }
  for (const { name, expiryDate } of certifications?.expired ?? []) {
    const message = `Certificarea "${name}" a expirat${onDay(expiryDate)}.`;
    add('ssm_cert_expired', 'critical', `Certificare expirată: ${name}`, message);
  }
  for (const { name, expiryDate } of certifications?.expiringSoon ?? []) {
    const message = `Certificarea "${name}" expiră${onDay(expiryDate)}.`;
    add('ssm_cert_expiring', 'info', `Certificare expiră curând: ${name}`, message);
  }
  return alerts;
}

/** The soonest first. */
export function remindersOf({ trainings }: WorkerTrainingStatus, now: OfficeMoment): TrainingReminder[] {
  // Trainings without an expiry, or already expired, fall out. The days are rounded up, so 36
  // hours left count as 2, and a reminder always says between 1 and 30.
  return (trainings ?? [])
    .flatMap(({ workerId, type, expiresAt }) =>
      expiresAt && expiresAt > now && expiresAt <= now + REMINDED_MS
        ? { workerId, workerName: '', type, expiresAt, daysRemaining: Math.ceil((expiresAt - now) / DAY_MS) }
        : [],
    )
    .sort((one, other) => one.expiresAt - other.expiresAt);
}
