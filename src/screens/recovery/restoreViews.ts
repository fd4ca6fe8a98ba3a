/*
 * Turns what is known of a restore into what the screen shows: texts, permitted actions and a
 * count of finished steps. There are three separate paths, for the request (saved draft plus
 * server receipt), for the progress of a running restore, and for a failure. In each, a kind or
 * stage is settled first and then picks its entry from a table of texts, whose keys also supply or
 * check the types. The functions keep no state and call no service, so the same input gives the
 * same view.
 */
import type { RestoreDraft, RestoreReceipt } from '@/services/recovery/formats';
import type { RestoreForegroundStage } from '@/services/restore/runner';

/** Each title and body here is a source text for the lookup. */
export interface Message {
  title: string;
  body: string;
}

/**
 * Three entries below carry a leaving question: transfer_pending, other_company and colleague. For
 * the others it is absent, which the optional field allows.
 */
interface RequestMessage extends Message {
  /** What the worker is asked before this phone records again without a restore that does not end. */
  leaving?: Message;
}

/**
 * The keys are the complete list of request kinds, since RequestKind is derived from them. The
 * satisfies clause checks the shape of the entries while the exact keys stay known to the
 * compiler.
 */
export const restoreRequestCopy = {
  choose: {
    title: 'Alege copia de pe telefonul vechi',
    body: 'Copia aleasă va fi verificată de administrator. Nu mutăm date la acest pas.',
  },
  local: {
    title: 'Cerere salvată pe telefon',
    body: 'Nu avem încă o confirmare de primire. Retrimite aceeași cerere când ai internet.',
  },
  cancellation_pending: {
    title: 'Anularea nu este încă confirmată',
    body: 'Cererea poate fi încă activă. Reîncearcă anularea pentru a primi confirmarea.',
  },
  cancellation_changed: {
    title: 'Cererea s-a schimbat între timp',
    body: 'Anularea nu este confirmată. Dacă vrei în continuare să oprești cererea, confirmă din nou anularea.',
  },
  requested: {
    title: 'Așteaptă aprobarea firmei',
    body: 'Cererea a fost primită. Verifică răspunsul când revii.',
  },
  approved: {
    title: 'Aprobată, încă nerestaurată',
    body: 'Pregătește copia, apoi confirmă mutarea pe acest telefon.',
  },
  transfer_pending: {
    title: 'Continuă recuperarea',
    body: 'Mutarea a fost cerută. Verifică rezultatul înainte să începi pontajul pe acest telefon.',
    leaving: {
      title: 'Pontezi fără orele de pe telefonul vechi?',
      body: 'După un pontaj nou, copia nu mai poate fi adăugată aici. Dacă ai ore netrimise, cere firmei să le verifice.',
    },
  },
  release_pending: {
    title: 'Încheie anularea',
    body: 'Cererea este închisă. Mai trebuie să confirmăm reluarea pontajului pe acest telefon.',
  },
  rejected: {
    title: 'Cerere respinsă',
    body: 'Cere lămuriri administratorului înainte să alegi altă copie. Datele nu au fost mutate.',
  },
  cancelled: { title: 'Cerere anulată', body: 'Anularea a fost confirmată. Datele nu au fost mutate.' },
  other_company: {
    title: 'Recuperare începută la altă firmă',
    body: 'Telefonul o așteaptă și nu înregistrează ore până nu o oprești.',
    leaving: {
      title: 'Oprești recuperarea de la cealaltă firmă?',
      body: 'Copia rămâne la firma aceea. Dacă mai ai acolo ore netrimise, cere-i să le verifice.',
    },
  },
  colleague: {
    title: 'Recuperare începută de un coleg',
    body: 'Telefonul nu înregistrează ore până nu o încheie colegul sau nu o oprești tu.',
    leaving: {
      title: 'Oprești recuperarea colegului?',
      body: 'Întreabă-l mai întâi. Copia lui rămâne la firmă și o poate muta pe alt telefon.',
    },
  },
} as const satisfies Record<string, RequestMessage>;

/**
 * requestKind hands a receipt's status through as a kind, so a status without an entry in the
 * table above does not compile.
 */
type RequestKind = keyof typeof restoreRequestCopy;

/**
 * Of the flags at most one is true, except for approved, which offers both canPrepare and
 * canCancel. For other_company and colleague none is, and leaving is the way out.
 */
export interface RestoreRequestView extends RequestMessage {
  kind: RequestKind;
  canBrowse: boolean;
  /** Sends the saved request or cancellation again. */
  canResume: boolean;
  /**
   * True for an approved request as long as neither a transfer nor a cancellation has been
   * recorded for it.
   */
  canPrepare: boolean;
  /** Carries on a transfer that was asked for. */
  canContinue: boolean;
  /** The request is closed, but attendance is still held on this phone. */
  canFinishCancel: boolean;
  /**
   * Also true for cancellation_changed, where the worker has to confirm the cancellation again
   * because the request has moved on to another revision.
   */
  canCancel: boolean;
}

interface RequestState {
  draft: RestoreDraft | null;
  receipt: RestoreReceipt | null;
  /**
   * Decides two things: whether a closed request still has to be released, and whether the leaving
   * question is passed on.
   */
  capturePaused: boolean;
  heldFor?: 'other_company' | 'colleague';
}

/**
 * The order of the cases is the rule here: a hold for somebody else, then a closed request, then a
 * transfer, then a cancellation, and last the plain status. Several of these can be true at once,
 * and the first one found decides.
 */
function requestKind({ draft, receipt, capturePaused, heldFor }: RequestState): RequestKind {
  if (heldFor) return heldFor;
  // Stands before the transfer and the cancellation because a draft can still carry either after
  // the server has closed the request. A draft with a transfer and a rejected receipt must end as
  // rejected, not as transfer_pending.
  if (receipt?.status === 'cancelled' || receipt?.status === 'rejected') {
    // A cancelled receipt gives release_pending while attendance is paused and cancelled once it
    // is not, so the worker can't browse for another copy before the release.
    return capturePaused ? 'release_pending' : receipt.status;
  }
  // One side is enough. The draft may record the transfer before any receipt is there, and a
  // receipt may report one that the draft does not have. Either way it outranks a saved
  // cancellation.
  if (draft?.transfer || receipt?.transfer) return 'transfer_pending';
  if (draft?.cancellation) {
    // Without a receipt there is nothing to compare, so the cancellation stays pending. With
    // expectedRevision 2, a receipt at revision 2 also gives cancellation_pending, and one at
    // revision 3 gives cancellation_changed.
    const isOutdated = receipt && draft.cancellation.expectedRevision !== receipt.revision;
    return isOutdated ? 'cancellation_changed' : 'cancellation_pending';
  }
  // The server's status wins over the draft. A draft without a receipt is local, as no answer has
  // come yet, and with neither the worker starts at choose.
  return receipt?.status ?? (draft ? 'local' : 'choose');
}

export function deriveRestoreRequestView(state: RequestState): RestoreRequestView {
  const kind = requestKind(state);
  const { receipt, capturePaused } = state;
  // The wider type annotation lets leaving be taken out of entries that don't have it. It is split
  // off so that spreading the message can't bring it into the view of a phone that is not paused.
  const { leaving, ...message }: RequestMessage = restoreRequestCopy[kind];
  const isOneOf = (...kinds: RequestKind[]) => kinds.includes(kind);
  // Spreading false adds nothing, so leaving is missing from the view unless capturePaused is
  // true. Two flags ask for more than the kind: a pending cancellation can be sent again only when
  // a receipt is there, and a transfer can go on only when the receipt says approved. Without a
  // receipt, both kinds offer no action at all.
  return {
    kind,
    ...message,
    ...(capturePaused && { leaving }),
    canBrowse: isOneOf('choose', 'cancelled', 'rejected'),
    canResume: kind === 'local' || (kind === 'cancellation_pending' && receipt !== null),
    canPrepare: kind === 'approved',
    canContinue: kind === 'transfer_pending' && receipt?.status === 'approved',
    canFinishCancel: kind === 'release_pending',
    canCancel: isOneOf('requested', 'approved', 'cancellation_changed'),
  };
}

const PAUSED = 'Pontajul este în pauză pe acest telefon până terminăm verificarea.';

/**
 * Needs an entry for each stage that the runner can report; a new stage there stops this from
 * compiling until it has a text.
 */
export const restoreProgressCopy = {
  preparing: { title: 'Pregătim copia', body: 'Poți ieși și continua mai târziu. Mutarea nu a început.' },
  ready: {
    title: 'Copia este pregătită',
    body: 'Datele sunt verificate, dar nu sunt încă activate pe acest telefon.',
  },
  transferring: {
    title: 'Confirmăm mutarea',
    body: 'Nu începe o tură până la confirmarea activării pe acest telefon.',
  },
  checking: { title: 'Verificăm datele recuperate', body: PAUSED },
  activating: { title: 'Activăm pontajul', body: PAUSED },
  review: {
    title: 'Copia are date de verificat',
    body: 'Cere ajutor firmei. Nu activăm date pe care nu le putem verifica.',
  },
  complete: {
    title: 'Pontaj recuperat',
    body: 'Copia este activă pe acest telefon. Orele pentru salariu rămân cele aprobate de firmă.',
  },
} as const satisfies Record<RestoreForegroundStage['stage'], Message>;

/**
 * The order counts, because completedSteps says how many of these, from the first on, are done.
 */
export const RESTORE_STEPS = ['Pregătirea copiei', 'Mutarea pe telefon', 'Activarea pontajului'] as const;

/**
 * While transferring the count stays at 1: the copy is prepared, but the move is not yet
 * confirmed. At complete it reaches 3, the length of RESTORE_STEPS. The review stage is left out
 * on purpose, as its count can't be told from the stage alone.
 */
const COMPLETED_STEPS = { preparing: 0, ready: 1, transferring: 1, checking: 2, activating: 2, complete: 3 } as const;

export interface RestoreProgressView extends Message {
  /** Of RESTORE_STEPS. */
  completedSteps: number;
}

/**
 * Callers pass wasMoveAsked from the transfer in the saved draft. It changes the result for the
 * review stage and for no other.
 */
export function restoreProgressView({ stage }: RestoreForegroundStage, wasMoveAsked = false): RestoreProgressView {
  // A review before the move shows 0 finished steps. After the move it shows 2, preparation and
  // move, with activation still open.
  const completedSteps = stage === 'review' ? (wasMoveAsked ? 2 : 0) : COMPLETED_STEPS[stage];
  return { ...restoreProgressCopy[stage], completedSteps };
}

interface FailureKind extends Message {
  /** Parts of the message: a failure inside a transaction arrives wrapped in another text. */
  markers: readonly string[];
  /**
   * Copied into the view as it stands; a kind with false here tells the worker to get help or an
   * update instead.
   */
  canRetry: boolean;
}

/** The first kind with a marker in the message is meant, so the narrow ones stand before those that cover a family. */
const FAILURES = {
  update: {
    markers: ['recovery_restore_update_required', 'restore_hold_unsupported'],
    canRetry: false,
    title: 'Actualizare necesară',
    body: 'Pentru cererea de recuperare ai nevoie de o versiune mai nouă. Cere actualizarea administratorului.',
  },
  nonempty: {
    markers: ['recovery_restore_target_not_empty', 'restore_hold_local_data'],
    canRetry: false,
    title: 'Telefonul are deja pontaje',
    body: 'Le păstrăm. Nu putem adăuga această copie peste datele existente. Cere ajutor firmei.',
  },
  space: {
    markers: ['recovery_restore_storage_reserve', 'recovery_restore_storage_limit'],
    canRetry: true,
    title: 'Este nevoie de spațiu',
    body: 'Eliberează spațiu din alte aplicații, apoi reîncearcă. Nu șterge datele acestei aplicații.',
  },
  paused: {
    markers: ['recovery_restore_paused'],
    canRetry: true,
    title: 'Recuperare întreruptă',
    body: 'Progresul salvat rămâne pe telefon. Verifică starea și continuă când ești pregătit.',
  },
  review: {
    markers: [
      'recovery_restore_storage_unknown',
      'restore_hold_',
      'recovery_restore_activation_invalid',
      'recovery_restore_activation_conflict',
      'recovery_restore_authority_changed',
      'recovery_restore_preparation_changed',
      'recovery_restore_candidate_',
      'recovery_restore_record_',
      'recovery_restore_pack_',
      'recovery_restore_staging_',
      'recovery_restore_final_',
    ],
    canRetry: false,
    title: 'Recuperarea trebuie verificată',
    body: 'Nu putem confirma activarea. Nu șterge aplicația; cere ajutor firmei.',
  },
  access: {
    markers: [
      'recovery_owner_changed',
      'recovery_owner_unavailable',
      'recovery_grant_unavailable',
      'recovery_install_revoked',
      'recovery_install_key_changed',
      'recovery_native_key_unavailable',
      'recovery_restore_scope',
      'recovery_restore_device',
      'recovery_not_enabled',
    ],
    canRetry: false,
    title: 'Accesul trebuie verificat',
    body: 'Nu putem folosi această copie cu autentificarea curentă. Cere ajutor administratorului.',
  },
  changed: {
    markers: [
      'recovery_restore_revision',
      'recovery_restore_source_changed',
      'recovery_restore_source_unavailable',
      'recovery_restore_state',
      'recovery_restore_local_changed',
    ],
    canRetry: true,
    title: 'Datele cererii s-au schimbat',
    body: 'Verifică din nou înainte să continui. Nu am confirmat această modificare.',
  },
  active: {
    markers: ['recovery_restore_active'],
    canRetry: true,
    title: 'Există deja o cerere activă',
    body: 'Verifică cererea existentă. Dacă este pe alt telefon, cere ajutor administratorului.',
  },
  local: {
    markers: ['recovery_restore_local_invalid'],
    canRetry: false,
    title: 'Cererea de pe telefon trebuie verificată',
    body: 'Nu o suprascriem. Cere ajutor, ca să păstrăm datele existente.',
  },
  clock: {
    markers: ['recovery_restore_activation_clock'],
    canRetry: true,
    title: 'Verifică ora telefonului',
    body: 'Pornește ora automată în setările telefonului, apoi reîncearcă.',
  },
  /** Any other failure: nobody knows whether the server has heard of it. */
  unconfirmed: {
    markers: [''],
    canRetry: true,
    title: 'Nu avem confirmarea acum',
    body: 'Verifică internetul și reîncearcă. Lipsa răspunsului nu înseamnă că cererea a fost anulată.',
  },
} as const satisfies Record<string, FailureKind>;

type FailureName = keyof typeof FAILURES;

/**
 * The markers are left out, so the screen gets the kind, the texts and canRetry but not the raw
 * message.
 */
export interface RestoreFailureView extends Message {
  kind: FailureName;
  canRetry: boolean;
}

export function restoreRequestFailure(error: unknown): RestoreFailureView {
  // Anything thrown that is not an Error gives no text to search, and so ends as unconfirmed.
  const message = error instanceof Error ? error.message : '';
  // Object.keys returns these names in the order they are written, which makes the order of the
  // entries in FAILURES part of the matching. Sorting that table would change results.
  const kinds = Object.keys(FAILURES) as FailureName[];
  // The search is for a case-sensitive part of the message. For example, restore_hold_unsupported
  // is claimed by update before review can take it through restore_hold_, while
  // restore_hold_scope_changed falls through to review. The assertion at the end holds because
  // unconfirmed, standing last, accepts what no other kind has claimed.
  const kind = kinds.find((one) => FAILURES[one].markers.some((marker) => message.includes(marker)))!;
  const { title, body, canRetry } = FAILURES[kind];
  return { kind, title, body, canRetry };
}
