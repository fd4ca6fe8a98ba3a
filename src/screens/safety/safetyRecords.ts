/*
 * Describes the safety records of a worker and turns them into words for the screen. Codes are
 * looked up in label tables and dates are formatted, each with a fallback text, so a missing or
 * unknown value still gives a readable line. Trainings and equipment handovers both end up as
 * RecordWords, which lets one kind of row show either.
 */
import { copy } from '@/i18n/copy';
import { formatWorkerDate } from '@/utils/workerDate';

export interface SiteSafetyAssessment {
  /** Any other than "unavailable", "forbidden" and "not_configured" comes with an assessment. */
  status: string;
  projectId: string;
  /**
   * Null when the assessment has no recorded version; versionWords then prints a text in place of
   * the number.
   */
  version: number | null;
  updatedAt?: number;
  coverage?: string;
  hazardTypes: string[];
  requiredEIP: string[];
  requiredCertifications: string[];
  coordinatorName?: string;
  coordinatorPhone?: string;
}

export interface WorkerSafetyRecords {
  projectSafety?: SiteSafetyAssessment | null;
  coverage?: string;
  training: { id: string; type?: string; trainedAt?: number; testResult?: string; expiresAt?: number }[];
  eip: { id: string; equipmentName: string; status?: string; issuedAt?: number; expiresAt?: number }[];
}

export interface RecordWords {
  id: string;
  title: string;
  lines: string[];
}

type Labels = Record<string, string>;

const SAFETY_HAZARD_LABELS: Labels = {
  lucru_la_inaltime: 'Lucru la înălțime',
  excavatii: 'Excavații',
  substante_chimice: 'Substanțe chimice',
  spatii_confinate: 'Spații confinate',
  lucru_cu_foc: 'Lucru cu foc',
  electrocutare: 'Electrocutare',
  zgomot: 'Zgomot',
  vibratii: 'Vibrații',
  demolari: 'Demolări',
  azbest: 'Azbest',
  utilaje_grele: 'Utilaje grele',
  cadere_obiecte: 'Cădere obiecte',
};
const SAFETY_EIP_LABELS: Labels = {
  casca: 'Cască de protecție',
  bocanci_s3: 'Bocanci de protecție S3',
  ham_siguranta: 'Ham de siguranță',
  vesta: 'Vestă de protecție',
};
const SAFETY_TRAINING_TYPE_LABELS: Labels = {
  introductiv_general: 'Instructaj introductiv general',
  la_locul_de_munca: 'Instructaj la locul de muncă',
  periodic: 'Instructaj periodic',
  suplimentar: 'Instructaj suplimentar',
};
const SAFETY_EIP_STATUS_LABELS: Labels = { active: 'În folosință', returned: 'Returnat', damaged: 'Defect' };
const RESULT_LABELS: Labels = { admis: 'Admis', respins: 'Respins' };

/**
 * Object.hasOwn keeps inherited names out: "zgomot" gives the label "Zgomot", but "constructor"
 * gives null and not a function of Object.prototype. Null leaves the fallback to each caller.
 */
const labelOf = (labels: Labels, code = '') => (Object.hasOwn(labels, code) ? copy(labels[code]!) : null);

/**
 * All unknown codes share one text, so two of them give two equal lines and the text cannot serve
 * as a list key.
 */
export const hazardWords = (code: string) => labelOf(SAFETY_HAZARD_LABELS, code) ?? copy('Alt risc');
/**
 * An unknown code is shown as it came, since it may still tell the worker which equipment is
 * meant.
 */
export const equipmentWords = (code: string) => labelOf(SAFETY_EIP_LABELS, code) ?? code;

/**
 * Number.isFinite refuses undefined, NaN and the infinities without converting anything. A moment
 * of 0 is finite and is formatted as a date.
 */
function dateWords(moment: number | undefined): string {
  if (!Number.isFinite(moment)) return copy('Fără termen înregistrat');
  return formatWorkerDate(moment, { day: 'numeric', month: 'short', year: 'numeric' });
}

const expiryLine = (expiresAt: number | undefined) => `${copy('Expiră:')} ${dateWords(expiresAt)}`;

/**
 * Only null counts as unrecorded, so a version 0 is still printed as a number. Version 3 gives
 * "Evaluarea 3", then a dot and the date of the update.
 */
export function versionWords({ version, updatedAt }: SiteSafetyAssessment): string {
  const name = version === null ? copy('Versiune neînregistrată') : copy('Evaluarea {{version}}', { version });
  return `${name} · ${dateWords(updatedAt)}`;
}

/**
 * A result of "admis" reads "Admis"; a missing result and an unknown code both read as not
 * recorded. The type of training falls back in the same way.
 */
export function trainingWords(record: WorkerSafetyRecords['training'][number]): RecordWords {
  const result = labelOf(RESULT_LABELS, record.testResult) ?? copy('Neînregistrat');
  return {
    id: record.id,
    title: labelOf(SAFETY_TRAINING_TYPE_LABELS, record.type) ?? copy('Tip de instructaj neînregistrat'),
    lines: [
      `${copy('Înregistrat:')} ${dateWords(record.trainedAt)}  ${copy('· Rezultat:')} ${result}`,
      expiryLine(record.expiresAt),
    ],
  };
}

/**
 * The title is the recorded equipment name itself and passes through no label table, unlike the
 * codes that equipmentWords handles. Only the status is a code here.
 */
export function handoverWords(record: WorkerSafetyRecords['eip'][number]): RecordWords {
  const status = labelOf(SAFETY_EIP_STATUS_LABELS, record.status) ?? copy('Necunoscută');
  return {
    id: record.id,
    title: record.equipmentName,
    lines: [
      `${copy('Stare:')} ${status} ${copy('· Predat:')} ${dateWords(record.issuedAt)}`,
      expiryLine(record.expiresAt),
    ],
  };
}
