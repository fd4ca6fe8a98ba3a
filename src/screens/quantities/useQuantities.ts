import { useEffect, useMemo, useRef, useState } from 'react';
import { appState } from '#platform/appState';
import { useOwnSites } from '@/hooks/sites/useOwnSites';
import { useCurrentShiftProjectId } from '@/hooks/useCurrentShiftProjectId';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useLatest } from '@/hooks/useLatest';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useRead } from '@/hooks/useRead';
import { useStateOf } from '@/hooks/useStateOf';
import { useOfficeToday } from '@/hooks/useTicking';
import { feedback } from '@/services/feedback';
import { presentFirst } from '@/services/fieldWork/assignedProjects';
import { networkLoss } from '@/services/foundation/callFailure';
import { keepCapture, PHOTO_GONE, takingPhotoOf } from '@/services/foundation/captures';
import { whenOnline } from '@/services/foundation/phoneOnline';
import { letGoOfQuantityPhotos } from '@/services/worksiteQuantities/drain';
import {
  asBegunAnew,
  asFoundAgain,
  asLeft,
  isUntouched,
  nextForm,
  type QuantityForm,
  quantityDrafts,
} from '@/services/worksiteQuantities/quantityDraft';
import {
  type DevizLine,
  MAX_QUANTITY_PHOTOS,
  offeredDayKeys,
  periodKeyOf,
  todayDayKey,
} from '@/services/worksiteQuantities/quantityRules';
import {
  currentQuantityScope,
  drainWorksiteQuantities,
  listPhoneQuantities,
  listSitesOfUnsentQuantities,
  loadMonthEntries,
  loadSiteLines,
  NOT_REFUSED,
  type QuantityEntry,
  removeRefusedQuantity,
  resendRefusedQuantity,
  saveQuantityOnPhone,
} from '@/services/worksiteQuantities/quantityRuntime';
import { type SiteOfUnsent, worksiteQuantitiesStore } from '@/services/worksiteQuantities/worksiteQuantitiesStore';
import { errorText } from '@/utils/errorText';
import { type PhotoSource, pickQuantityPhotos } from './pickQuantityPhotos';
import {
  assess,
  daysToChoose,
  formOfRefused,
  inputOf,
  linesToChoose,
  ofAnotherSite,
  type Site,
  sitesOf,
  withLine,
} from './quantityForm';
import { useKeptForm } from './useKeptForm';

/** Its text is looked up where it is shown. */
export interface Notice {
  tone: 'error' | 'warn' | 'ok';
  text: string;
}

const NONE: never[] = [];

export type QuantitiesState = ReturnType<typeof useQuantities>;

/** One chief's quantities: whoever signs in next gets a screen of his own. */
export function useQuantities(showForm: () => void) {
  const { sites: own, state: sitesState, server } = useOwnSites();
  const assigned = useMemo(() => sitesOf(own), [own]);
  const [unsentAt, setUnsentAt] = useState<Site[]>([]);
  // Without a connection nobody tells the chief's sites, and what he noted there would seem lost.
  const others = sitesState === 'loading' ? [] : unsentAt;
  const offered = [...assigned, ...others.filter(({ id }) => !assigned.some((one) => one.id === id))];
  const worksAt = useCurrentShiftProjectId();
  const sites = presentFirst(offered, worksAt);
  /** Tapped, or opened for what was refused there. Null until that is known. */
  const [chosenId, chooseSite] = useState<string | null>(null);
  // The next quantity goes with him, unless the page stood at this site before he began.
  const [form, setForm] = useKeptForm(
    chosenId ?? '',
    ({ line, siteId, chosenSiteId }) => line && chooseSite(siteId === chosenSiteId ? siteId : ''),
  );
  // A form that was begun keeps its site, also until that can be listed.
  const wantedId = chosenId || form.siteId;
  const first = wantedId && server.state !== 'ready' ? null : sites[0];
  const site = sites.find(({ id }) => id === wantedId) ?? first ?? null;
  const records = useSiteRecords(site?.id ?? null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change of the rows may bring a refusal, or take one away
  useEffect(() => {
    const show = (unsent: SiteOfUnsent[]) => {
      setUnsentAt(unsent);
      // The screen opens where something was refused. Later refusals change no site under the chief's hands.
      chooseSite((chosen) => chosen ?? unsent.find(({ hasRefused }) => hasRefused)?.id ?? '');
    };
    listSitesOfUnsentQuantities().then(show, () => undefined);
  }, [records.phoneRows]);
  const [query, setQuery] = useStateOf(site?.id ?? '', '');
  const today = useOfficeToday();
  // The screen may stay open overnight: what is then begun was not done yesterday.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs with each new day
  useEffect(() => setForm(asBegunAnew), [today, setForm]);
  useEffect(() => appState.subscribe((state) => setForm(state === 'active' ? asFoundAgain : asLeft)), [setForm]);
  const [notice, setNotice] = useState<Notice | null>(null);
  const saving = useOneAtATime();
  const picking = useOneAtATime();
  const lastSave = useRef<string | null>(null);

  const siteId = site?.id;
  // Also of a form that comes back after the chief has left its site: the same code is other work there.
  const isOfAnotherSite = !!siteId && form.siteId !== null && form.siteId !== siteId;
  useEffect(() => {
    if (isOfAnotherSite) setForm((last) => ofAnotherSite(last, offeredDayKeys()));
  }, [isOfAnotherSite, setForm]);

  const choosable = useMemo(
    () => linesToChoose(records.lines, records.phoneRows, records.month),
    [records.lines, records.phoneRows, records.month],
  );
  // Also of another article that he has opened meanwhile: the photo will be in what he saves next.
  const assessment = site && assess({ ...form, isPicking: picking.isBusy }, choosable);

  function change(patch: Partial<QuantityForm>): void {
    setForm((last) => ({ ...last, ...patch }));
  }
  function clear(): void {
    setForm(nextForm);
    setQuery('');
  }
  /** Also those of a refused quantity that is gone: the form keeps them, and could not be saved without their files. */
  function dropPhotos(dropped: readonly string[]): void {
    setForm((last) => ({ ...last, photoUris: last.photoUris.filter((uri) => !dropped.includes(uri)) }));
    void letGoOfQuantityPhotos(dropped);
  }
  const warn = (text: string) => setNotice({ tone: 'error', text });

  async function store(): Promise<void> {
    if (!site || !assessment?.canSave) return;
    setNotice(null);
    const input = inputOf(form, assessment, site);
    const { refused } = form;
    let operationKey: string;
    try {
      const saved = refused
        ? resendRefusedQuantity(refused.operationKey, input, form.operationKey)
        : saveQuantityOnPhone(input, form.operationKey);
      operationKey = (await saved).operationKey;
    } catch (error) {
      if (errorText(error) === PHOTO_GONE) return warn(PHOTO_GONE);
      if (errorText(error) !== NOT_REFUSED) {
        return warn('Cantitatea nu a putut fi salvată pe telefon. Verifică spațiul liber și încearcă din nou.');
      }
      change({ refused: null });
      dropPhotos(refused?.photoUris ?? []);
      void records.readRows();
      return warn('Cea refuzată nu mai e pe telefon. Vezi mai jos dacă ai corectat-o deja, apoi salvează.');
    }
    feedback('success');
    lastSave.current = operationKey;
    clear();
    showForm();
    setNotice({ tone: 'ok', text: 'Salvată pe telefon. Pleacă singură când ai semnal.' });
    void records.readRows();
    void followSending(operationKey);
  }

  /** Tells how the sending ended, unless the chief has gone on to something else. */
  async function followSending(operationKey: string): Promise<void> {
    await records.drain(true);
    const scope = currentQuantityScope();
    // The page may show another site by now.
    const row = scope && (await worksiteQuantitiesStore.read(scope, operationKey).catch(() => null));
    if (lastSave.current !== operationKey || !row) return;
    if (row.state === 'pending') return;
    if (row.state === 'sent') setNotice({ tone: 'ok', text: 'Trimisă. O vede și biroul.' });
    else warn(row.lastErrorMessage ?? 'Cantitatea a fost refuzată.');
    // A refusal may mean that the estimate has changed, and the correction must begin with the new one.
    await records.readLines();
  }

  return {
    ...records,
    sites,
    sitesState,
    site,
    chooseSite,
    query,
    setQuery,
    form,
    change,
    chooseDay: (dayKey: string) => change({ dayKey, chosenDay: dayKey }),
    /** He has other work in mind: it corrects nothing, and an old day stays only with its photos. */
    dropLine: () =>
      setForm((last) => {
        const { refused, line, photoUris, siteId } = last;
        const isOther = refused ? refused.lineCode === line?.lineCode : photoUris.length === 0;
        const next = isOther ? nextForm(last) : { ...last, line: null };
        // Where he is at work, his next article goes with him. What was refused stays at its site.
        return next.refused ? next : { ...next, siteId: siteId === worksAt ? null : siteId };
      }),
    days: daysToChoose(offeredDayKeys(), form),
    choosable,
    assessment,
    notice,
    isSaving: saving.isBusy,
    isPicking: picking.isBusy,
    save: () => void saving.run(store),
    chooseLine(line: DevizLine) {
      if (!siteId) return;
      setForm((last) => withLine(last, line, siteId));
      setNotice(null);
      showForm();
      feedback('tap');
    },
    dropPhotos,
    addPhotos: (source: PhotoSource) =>
      picking.run(async () => {
        const scope = currentQuantityScope();
        if (!scope) return;
        change({ isPicking: true });
        const pick = () => pickQuantityPhotos(source, form.photoUris.length, warn);
        const picked = await takingPhotoOf(quantityDrafts.keyOf(scope), pick);
        const uris = await Promise.all(picked.map(keepCapture));
        setForm((last) => ({
          ...last,
          isPicking: false,
          photoUris: [...last.photoUris, ...uris].slice(0, MAX_QUANTITY_PHOTOS),
        }));
      }),
    async correctRefused(row: QuantityEntry) {
      if (!choosable.areKnown) {
        return setNotice({ tone: 'warn', text: 'O poți corecta după ce apar articolele din deviz.' });
      }
      const { line, refused, photoUris } = form;
      // Those of another refused quantity stay with it.
      const kept: string[] = await worksiteQuantitiesStore.listPhotosInUse().catch(() => NONE);
      const isBegun = (line && !isUntouched(form)) || photoUris.some((uri) => !kept.includes(uri));
      if (isBegun && refused?.operationKey !== row.operationKey) {
        showForm();
        const text = line
          ? 'Ai început altă cantitate: salveaz-o sau apasă „Schimbă”.'
          : 'Ai poze de la altă cantitate: alege-i articolul, apoi salveaz-o sau scoate pozele.';
        return setNotice({ tone: 'warn', text });
      }
      const corrected = formOfRefused(row, choosable.lines);
      setForm(() => corrected);
      setQuery('');
      const text = corrected.line
        ? 'Corectează ce trebuie și salvează din nou. Cea refuzată pleacă de pe telefon după asta.'
        : 'Articolul nu mai e în deviz: alege articolul potrivit și salvează din nou.';
      setNotice({ tone: 'warn', text });
      showForm();
      feedback('tap');
    },
    async dismissRefused({ operationKey, photoUris }: QuantityEntry) {
      await removeRefusedQuantity(operationKey).catch(() => undefined);
      if (form.refused?.operationKey === operationKey) clear();
      dropPhotos(photoUris);
      await records.readRows();
    },
  };
}

/** What the phone and the server know of one site. */
function useSiteRecords(siteId: string | null) {
  const [stopMessage, setStopMessage] = useState<string | null>(null);
  const isFocused = useIsScreenFocused();
  const phone = useRead(siteId, () => listPhoneQuantities(siteId!));
  const lines = useRead(siteId, async () => {
    const result = await loadSiteLines(siteId!);
    if (result.source === 'none') throw networkLoss('Nobody tells the lines', 'ENETDOWN');
    return result;
  });
  const month = useRead(lines.answer ? siteId : null, readMonth, { again: lines.answer });
  async function readMonth() {
    const entries = await loadMonthEntries(siteId!, periodKeyOf(todayDayKey()));
    if (!entries) throw new Error('month_unread');
    return entries.page;
  }
  async function drain(force: boolean): Promise<void> {
    const result = await drainWorksiteQuantities({ force }).catch(() => null);
    const needsChief = result?.stopped === 'session' || result?.stopped === 'blocked';
    setStopMessage(needsChief ? result.message : null);
    await phone.refresh();
  }

  const latest = useLatest({ isFocused, drain, readLines: lines.refresh });
  useEffect(() => {
    if (isFocused) void latest.current.drain(false);
  }, [isFocused, latest]);
  useEffect(
    () =>
      whenOnline(async () => {
        if (!latest.current.isFocused) return;
        await latest.current.drain(true);
        await latest.current.readLines();
      }),
    [latest],
  );

  return {
    phoneRows: phone.answer ?? NONE,
    /** The rows are then those of the last reading. */
    isPhoneUnreadable: phone.error !== undefined,
    lines: lines.answer ?? null,
    linesState: lines.state,
    month: month.answer ?? NONE,
    stopMessage,
    readRows: phone.refresh,
    readLines: lines.refresh,
    drain,
  };
}
