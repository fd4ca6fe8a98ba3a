import { camera } from '#platform/camera';
import { keepCapture, photosLeftFor } from '@/services/foundation/captures';
import { createDraftStore } from '@/services/foundation/drafts/draftStore';
import { inCurrentContainer } from '@/utils/currentContainer';
import { isRecord } from '@/utils/plainData';
import { addDaysToKey, getRomaniaDayStart } from '@/utils/romaniaDay';
import { isWaitOver, officeTime, startWait, type Wait } from '@/utils/time';
import { type DevizLine, MAX_QUANTITY_PHOTOS, quantityOperationKey, todayDayKey } from './quantityRules';
import { type QuantityEntry, type QuantityScope, worksiteQuantitiesStore } from './worksiteQuantitiesStore';

/** What the chief has entered. Photos and day outlive a change of site or line. */
export interface QuantityForm {
  /** The quantity is saved under it, so that a form which comes back after a kill is not saved twice. */
  operationKey: string;
  /** Of the line, or of the one that he let go of. */
  siteId: string | null;
  /** Likely that of the next quantity, too. Empty when none was chosen, and missing in forms of earlier versions. */
  chosenSiteId?: string;
  line: DevizLine | null;
  text: string;
  isCorrection: boolean;
  /** Fixed by the first thing that is entered. */
  dayKey: string;
  /** What he has chosen is likely the day of the next quantity, too. */
  chosenDay?: string;
  /** How long he can be away, and go on as if he had never left. */
  absence?: Wait;
  note: string;
  photoUris: string[];
  /** The camera or the gallery is open, behind which Android may end the application. */
  isPicking: boolean;
  /** The refused quantity that this one replaces. */
  refused: QuantityEntry | null;
}

export const emptyForm = (dayKey = todayDayKey()): QuantityForm => ({
  operationKey: quantityOperationKey(),
  ...{ siteId: null, line: null, text: '', isCorrection: false, note: '', photoUris: [], isPicking: false },
  ...{ dayKey, refused: null },
});

const LONGEST_ABSENCE_MS = 3_600_000;

/** A line may have been opened only to read it, and a day is no content. */
export const isUntouched = ({ text, note, photoUris, refused, isPicking }: QuantityForm) =>
  !refused && !isPicking && photoUris.length === 0 && text === '' && note === '';

/** Whether he would miss something of it, if only for a while. */
export const isBegun = (form: QuantityForm) => form.chosenDay !== undefined || !isUntouched(form);

/** For other work than that of this form. */
export const nextForm = ({ refused, chosenDay }: QuantityForm): QuantityForm =>
  refused ? emptyForm() : { ...emptyForm(chosenDay), chosenDay };

/** To be noted whenever he may be about to leave it. An absence ends with its day. */
export function asLeft(form: QuantityForm): QuantityForm {
  const midnight = getRomaniaDayStart(addDaysToKey(todayDayKey(), 1));
  return { ...form, absence: startWait(Math.min(LONGEST_ABSENCE_MS, midnight - officeTime.now())) };
}

export const asFoundAgain = (form: QuantityForm) => (isWaitOver(form.absence) ? asBegunAnew(form) : form);

/** Also where another day begins in front of him. */
export const asBegunAnew = (form: QuantityForm): QuantityForm =>
  isUntouched(form) ? emptyForm() : { ...form, chosenDay: undefined };

function isForm(value: unknown): value is QuantityForm {
  if (!isRecord(value)) return false;
  const { operationKey, siteId, line, text, isCorrection, dayKey, note, photoUris, isPicking, refused } = value;
  const isText = (one: unknown) => typeof one === 'string';
  return (
    [operationKey, text, dayKey, note].every(isText) &&
    (siteId === null || isText(siteId)) &&
    [line, refused].every((one) => one === null || isRecord(one)) &&
    [isCorrection, isPicking].every((one) => typeof one === 'boolean') &&
    Array.isArray(photoUris) &&
    photoUris.every(isText)
  );
}

/** One form for each chief. */
export const quantityDrafts = createDraftStore<QuantityScope, QuantityForm>({
  code: 'quantity_draft',
  keyOf: ({ companyId, workerId }) => `@quantity_draft_v1:${[companyId, workerId].map(encodeURIComponent).join(':')}`,
  empty: () => emptyForm(),
  checked(value) {
    if (!isForm(value)) throw new Error('quantity_draft_unreadable');
    return value;
  },
  idOf: ({ operationKey }) => operationKey,
  hasContent: isBegun,
});

async function takePhotosLeft(scope: QuantityScope, { isPicking, chosenSiteId }: QuantityForm): Promise<string[]> {
  // Earlier versions noted only in the form that the camera was open, and an update may be what starts next.
  if (isPicking && chosenSiteId === undefined) return camera.takeLeftPhotos().catch(() => []);
  return (await photosLeftFor(quantityDrafts.keyOf(scope))).uris;
}

/** The form as it was left, with the picture that the chief took behind a kill. Empty when it was saved. */
export async function reopenQuantityForm(scope: QuantityScope): Promise<QuantityForm> {
  const form = await quantityDrafts.load(scope);
  if (await worksiteQuantitiesStore.read(scope, form.operationKey)) return emptyForm();
  const taken = await takePhotosLeft(scope, form);
  const photoUris = [...form.photoUris, ...taken].slice(0, MAX_QUANTITY_PHOTOS).map((uri) => inCurrentContainer(uri));
  return asFoundAgain({ ...form, photoUris: await Promise.all(photoUris.map(keepCapture)), isPicking: false });
}
