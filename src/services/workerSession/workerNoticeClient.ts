/*
 * Fetches a firm's attendance notice for a worker and sends back his acknowledgment or comment,
 * each as a POST with the session token as bearer. One helper makes the requests and turns a lost
 * connection or a refusal into an error with a code and a readable text. The status in an answer
 * is normalised before it is returned, while the rest of a fetched notice is handed on as
 * received. The notice can also be laid out as plain text.
 */
import { http } from '#platform/http';
import { resolveConvexHttpUrl } from '@/config/convexRuntime';
import { ANSWER_LIMIT_MS } from '@/services/foundation/silence';
import { attempt } from '@/utils/attempt';
import { isRecord, type PlainRecord } from '@/utils/plainData';

/**
 * Both the type and the runtime check come from this list, so a status with a state not named here
 * is rejected as unreadable.
 */
const STATES = ['legacy', 'not_published', 'needs_acknowledgment', 'acknowledged'] as const;
/**
 * A choice outside this list becomes null and leaves the rest of the status usable.
 */
const CHOICES = ['personal_phone', 'work_phone', 'no_app'] as const;

export type WorkerNoticeChoice = (typeof CHOICES)[number];

/** The worker's standing towards the firm's notice on how attendance is tracked. */
export interface WorkerNoticeStatus {
  /** "legacy": the firm uses no notice, and the plain tracking consent applies. */
  state: (typeof STATES)[number];
  /**
   * Null, here and in the other nullable fields, also stands for a value of the wrong type.
   */
  noticeId: string | null;
  version: number | null;
  inForceFrom: number | null;
  inConsultation: boolean;
  choice: WorkerNoticeChoice | null;
  acknowledgedAt: number | null;
  /**
   * True only when the server sends exactly true; a missing or odd value reads as not allowed.
   */
  sensingAllowed: boolean;
  sensingReason: string | null;
}

export interface WorkerNoticeSection {
  id: string;
  title: string;
  paragraphs: string[];
  /** The first cell of a row is its heading. */
  rows?: string[][];
  bullets?: string[];
}

export interface WorkerNoticeDocument {
  noticeId: string;
  textSha256: string;
  title: string;
  sections: WorkerNoticeSection[];
  inConsultation: boolean;
  inForceFrom: number;
}

export interface WorkerNoticeAnswer {
  success: true;
  status: WorkerNoticeStatus;
  /** Null while the firm has published none. */
  notice: WorkerNoticeDocument | null;
  firmName: string;
  workerName: string;
  acknowledged: {
    notice: WorkerNoticeDocument;
    /** "paper" when the worker signed on paper. */
    channel: string;
    signatureUrl: string | null;
    recordedAt: number;
    choice: WorkerNoticeChoice;
  } | null;
}

export interface WorkerNoticeAcknowledgment {
  noticeId: string;
  textSha256: string;
  choice: WorkerNoticeChoice;
  phoneAccessConsent: boolean;
  comment?: string;
  signatureSvg: string;
  deviceInfo: string;
}

/** Romanian source texts, to be passed through the text lookup when shown. */
export const WORKER_NOTICE_CHOICE_LABELS: Record<WorkerNoticeChoice, string> = {
  personal_phone: 'Folosesc aplicația pe telefonul meu personal',
  work_phone: 'Folosesc aplicația pe un telefon de serviciu',
  no_app: 'Nu folosesc aplicația; șeful de echipă mă trece în pontaj',
};

const TEXTS = {
  offline: 'Nu avem legătură cu serverul. Verifică internetul și încearcă din nou.',
  unreadable: 'Răspunsul serverului nu poate fi citit.',
  sessionExpired: 'Sesiunea a expirat. Deschide din nou linkul primit prin SMS.',
  notSent: 'Nu s-a putut trimite. Încearcă din nou peste câteva minute.',
};

/** The message is for the worker to read, the code for the program. */
export class WorkerNoticeRequestError extends Error {
  override readonly name = 'WorkerNoticeRequestError';

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

async function post(sessionToken: string, path: string, body: object): Promise<PlainRecord> {
  const request = {
    method: 'POST' as const,
    url: `${resolveConvexHttpUrl().convexUrl}${path}`,
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${sessionToken}` },
    body: JSON.stringify(body),
    timeoutMs: ANSWER_LIMIT_MS,
  };
  // Catches only a request that brought no response; an HTTP error status arrives as a response
  // and is judged below.
  const response = await http.request(request).catch(() => {
    throw new WorkerNoticeRequestError('offline', TEXTS.offline);
  });
  const parsed: unknown = attempt(() => JSON.parse(response.text));
  // A body that is no record counts as an empty one, so with a 502 it gives the code 'http_502'
  // and the general text.
  const answer = isRecord(parsed) ? parsed : {};
  // Both signs are needed: a 200 without success true still throws, as 'http_200' when it names no
  // error.
  if (response.ok && answer.success === true) return answer;

  const code = typeof answer.error === 'string' ? answer.error : `http_${response.status}`;
  const message = typeof answer.message === 'string' && answer.message ? answer.message : null;
  // The server's own message wins; without one, only 'invalid_session' tells the worker to open
  // his link again.
  throw new WorkerNoticeRequestError(
    code,
    message ?? (code === 'invalid_session' ? TEXTS.sessionExpired : TEXTS.notSent),
  );
}

function readStatus(answer: PlainRecord): WorkerNoticeStatus {
  const status = normalizeWorkerNoticeStatus(answer.status);
  // The request itself succeeded by now, so this error speaks of the answer and not of a refusal.
  if (!status) throw new WorkerNoticeRequestError('invalid_response', TEXTS.unreadable);
  return status;
}

export async function fetchWorkerNotice(sessionToken: string): Promise<WorkerNoticeAnswer> {
  const answer = await post(sessionToken, '/consent/worker/notice', {});
  // The normalised status must come after the spread, or the raw one would replace it.
  return { ...answer, status: readStatus(answer) } as WorkerNoticeAnswer;
}

export async function sendWorkerNoticeAcknowledgment(
  sessionToken: string,
  body: WorkerNoticeAcknowledgment,
): Promise<WorkerNoticeStatus> {
  return readStatus(await post(sessionToken, '/consent/worker/notice/acknowledge', body));
}

export async function sendWorkerNoticeComment(sessionToken: string, text: string): Promise<void> {
  // The answer is dropped, but a refusal still reaches the caller as the thrown error.
  await post(sessionToken, '/consent/worker/notice/comment', { text });
}

/**
 * Gives null only for a value that is no record or has an unknown state. Other bad fields fall
 * back to null or false one by one, so a single odd field does not cost the whole status.
 */
export function normalizeWorkerNoticeStatus(value: unknown): WorkerNoticeStatus | null {
  if (!isRecord(value)) return null;
  const state = STATES.find((one) => one === value.state);
  if (!state) return null;
  const text = (field: unknown) => (typeof field === 'string' ? field : null);
  // The finite check matters even for parsed JSON, where a number such as 1e999 becomes Infinity.
  const number = (field: unknown) => (typeof field === 'number' && Number.isFinite(field) ? field : null);
  return {
    state,
    noticeId: text(value.noticeId),
    version: number(value.version),
    inForceFrom: number(value.inForceFrom),
    inConsultation: value.inConsultation === true,
    choice: CHOICES.find((one) => one === value.choice) ?? null,
    acknowledgedAt: number(value.acknowledgedAt),
    sensingAllowed: value.sensingAllowed === true,
    sensingReason: text(value.sensingReason),
  };
}

/** The notice as text to hand on; the fingerprint at its end tells which wording it is. */
export function workerNoticePlainText(notice: WorkerNoticeDocument, extraLine?: string): string {
  // An empty line precedes each section, and a row of the cells "A", "B" and "C" becomes "• A — B
  // — C". Missing rows or bullets add no lines, and neither does an empty extra line.
  return [
    notice.title,
    ...notice.sections.flatMap((section) => [
      '',
      section.title.toUpperCase(),
      ...section.paragraphs,
      ...(section.rows ?? []).map((cells) => `• ${cells.join(' — ')}`),
      ...(section.bullets ?? []).map((bullet) => `• ${bullet}`),
    ]),
    ...(extraLine ? ['', extraLine] : []),
    '',
    `Amprenta textului (SHA-256): ${notice.textSha256}`,
  ].join('\n');
}
