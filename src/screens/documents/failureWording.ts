/*
 * Maps failure codes to the texts that workers read. Each table is turned into a function that
 * takes the raw error, extracts its code and returns the text of the first matching row, or a
 * fallback. A row or fallback may itself be such a function, which lets the list and confirmation
 * tables pass PDF failures on to the reader's table. Row order is therefore part of the meaning.
 */
import { documentErrorCode } from '@/services/mobileAgent/bridge';

/** The first row that matches a failure's code gives its text. */
type Wording = readonly (readonly [RegExp, string | ((error: unknown) => string)])[];

export const INCOMPLETE_DOCUMENT =
  'Nu putem afișa documentul complet. Cere responsabilului să verifice documentul și atașamentele înainte de semnare.';
/**
 * Shared by the PDF reader and the confirmation, and also shown by the pending list when a refused
 * signature leaves it with no list that was read.
 */
export const CHANGED_DOCUMENT =
  'Documentul s-a schimbat sau invitația a expirat. Reîncarcă versiunea curentă înainte de semnare.';
const NO_ACCESS = 'Nu mai ai acces la document. Cere responsabilului o copie.';

/**
 * Rows are tried from the top, so a narrow pattern has to stand above a broader one that would
 * also match.
 */
const wordedBy = (rows: Wording, otherwise: Wording[number][1]) => (error: unknown) => {
  const code = documentErrorCode(error);
  const text = rows.find(([pattern]) => pattern.test(code))?.[1] ?? otherwise;
  // A nested table receives the original error, not the code, because it extracts the code again
  // itself.
  return typeof text === 'string' ? text : text(error);
};

/**
 * The patterns match anywhere in the code, so a code that holds both session and scope gets the
 * session text. The broad network row stands last, to leave the more specific causes their own
 * wording. Case matters except in the session and network rows.
 */
export const documentPdfReaderError = wordedBy(
  [
    [/upgrade_required/, 'Ai nevoie de versiunea nouă a aplicației pentru acest PDF. Cere firmei actualizarea.'],
    [
      /space|disk_full|ENOSPC/,
      'Nu avem suficient spațiu pentru PDF. Eliberează spațiu și încearcă din nou; pontajele rămân păstrate.',
    ],
    [/offline/, 'PDF-ul nu este încă salvat pe telefon. Conectează-te la internet pentru prima descărcare.'],
    [/session|unauthenticated/i, 'Sesiunea s-a schimbat. Redeschide documentul sau autentifică-te din nou.'],
    [/scope|access_denied|assignment|not_assigned|Forbidden/, NO_ACCESS],
    [/intent_expired|not_pending|content_changed/, CHANGED_DOCUMENT],
    [/busy/, 'Cititorul încheie pagina anterioară. Încearcă din nou.'],
    [/timeout|network|fetch/i, 'PDF-ul nu a putut fi încărcat. Verifică internetul și încearcă din nou.'],
  ],
  'Nu putem afișa PDF-ul complet. Încearcă din nou sau cere responsabilului o copie care poate fi citită.',
);

/** Of saving the signed copy. */
export const documentPdfErrorMessage = wordedBy(
  [
    [
      /document_pdf_offline/,
      'Ai nevoie de internet pentru prima descărcare. Documentul semnat este păstrat pe server.',
    ],
    [
      /document_pdf_cleanup_failed/,
      'Salvarea nu a reușit. Șterge copia incompletă din folderul ales și încearcă din nou.',
    ],
    [
      /document_pdf_space_unavailable/,
      'Nu putem confirma spațiul necesar. Eliberează spațiu pe telefon și încearcă din nou; pontajele sunt păstrate.',
    ],
    [/session|unauthenticated/, 'Sesiunea s-a schimbat. Redeschide documentul înainte de descărcare.'],
    [/worker_project|project_scope|assignment|scope_mismatch/, NO_ACCESS],
    [
      /document_(pdf_(saved_copy_|range_|descriptor_)?invalid|(content|signature|text)_unsupported|copy_unavailable|export_too_large|(content|copy)_changed)/,
      'Copia PDF nu poate fi verificată. Reîncarcă documentul sau cere ajutor responsabilului.',
    ],
  ],
  'PDF-ul nu a fost salvat. Verifică internetul și încearcă din nou.',
);

/**
 * An underscore counts as a word character, so \b demands the whole code: session_revoked matches,
 * while document_confirmation_session_changed and there_is_no_session_here fall through to the
 * general text.
 */
export const documentLoadErrorMessage = wordedBy(
  [
    [/document_(preview|copy)_unavailable/, INCOMPLETE_DOCUMENT],
    [
      /worker_project|project_scope|assignment|worker_not_assigned_to_submission_project/,
      'Nu mai ai acces la acest șantier. Cere responsabilului o copie a documentului.',
    ],
    [
      /\b(sign_intent_scope_mismatch|worker_user_\w+)\b/i,
      'Contul tău nu este legat corect de documente. Cere administratorului să verifice atribuirea.',
    ],
    [
      /\b(no_session|invalid_(worker_)?session|session_(expired|revoked|superseded|not_found)|unauthenticated)\b/i,
      'Sesiunea trebuie revalidată. Redeschide aplicația sau autentifică-te din nou.',
    ],
  ],
  'Documentele nu au putut fi încărcate. Verifică conexiunea și încearcă din nou. Dacă problema persistă, cere administratorului să verifice serviciul; datele salvate rămân pe telefon.',
);

/**
 * The anchored first row is for the code thrown when the phone is offline and its one kept
 * document is not the one asked for. An expired intent goes on to the reader's table and ends as
 * the changed-document text; anything not matched here goes to the general loading table.
 */
export const pendingListError = wordedBy(
  [
    [
      /^document_list_offline$/,
      'Fără internet nu putem verifica documentele de semnat. Conectează-te pentru a le încărca.',
    ],
    [/document_pdf|document_sign_intent_expired/, documentPdfReaderError],
  ],
  documentLoadErrorMessage,
);

/**
 * The expiry row comes before the PDF row and matches any code containing "expired", so
 * session_expired also gets the changed-document text. The fallback makes no claim that the
 * signature was lost, because it may already be stored on the phone.
 */
export const confirmationError = wordedBy(
  [
    [/document_preview_unavailable/, INCOMPLETE_DOCUMENT],
    [/expired|content_hash_mismatch|content_changed|not_pending/, CHANGED_DOCUMENT],
    [/document_pdf/, documentPdfReaderError],
  ],
  'Nu avem încă o confirmare de la server. Dacă semnătura a fost salvată pe telefon, o poți retrimite fără să semnezi din nou.',
);

/**
 * The choice rests on the stored receipt, not on the error that was thrown. Without a refusal on
 * record the text leaves the outcome open.
 */
export const resendError = (wasRefused: boolean) =>
  wasRefused
    ? 'Serverul a refuzat confirmarea: documentul a expirat sau s-a schimbat. Reîncarcă lista înainte de a semna.'
    : 'Serverul nu a confirmat încă semnătura. Păstrăm exact versiunea aprobată; verifică internetul sau cere administratorului să verifice documentul.';
