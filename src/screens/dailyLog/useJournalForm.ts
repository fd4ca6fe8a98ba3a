/*
 * Runs the entry form on top of a draft that outlives it. Typing and choosing go through the entry
 * place, while saving, discarding and leaving go to the draft editor directly. A save prepares the
 * draft, hands the log to the queue and only then clears the draft, so a failure on the way leaves
 * the text in place. While a save runs, edits and closing are ignored.
 */
import { router, useLocalSearchParams } from 'expo-router';
import { useEffect, useRef, useState } from 'react';
import { Keyboard } from 'react-native';
import { useJournalDraft } from '@/hooks/dailyLog/useJournalDraft';
import { useEntryPlace } from '@/hooks/fieldWork/useEntryPlace';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { hapticService } from '@/services/feedback';
import { alertService } from '@/services/feedback/alertService';
import { withFormer } from '@/services/fieldWork/assignedProjects';
import {
  type JournalDraft,
  journalDraftCreateInput,
  parseJournalTemperature,
} from '@/services/fieldWork/workerDailyLogs/journalDraftService';
import { isRead } from '@/services/foundation/readState';
import { isCompleteOwner } from '@/store/authStore';
import type { DailyLogState } from './useDailyLog';

export type JournalFormState = ReturnType<typeof useJournalForm>;

const warn = (message: string) => void alertService.show({ title: 'Eroare', message });

export function useJournalForm(screen: DailyLogState) {
  const { owner, ownSites, todaysSite, isOnline } = screen;
  const { value, meant, status, error, editor } = useJournalDraft(owner.companyId, owner.workerId);
  const [isOpen, setOpen] = useState(false);
  const [isAsking, setAsking] = useState(false);
  const saving = useOneAtATime();
  // A save can end after the form has gone; this tells store whether it may still show messages
  // and set state.
  const isShown = useRef(true);
  useEffect(() => {
    // Set again on each mount, because React's strict mode in development runs the cleanup and
    // then the effect once more.
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  const place = useEntryPlace<Partial<JournalDraft>>({ value, meant }, editor, { isOpen, todaysSite });
  const { siteId } = place;

  const { open: asked } = useLocalSearchParams();
  // What was refused has been put back into the draft, below this screen's hands.
  useEffect(() => {
    if (asked !== 'entry') return;
    // The parameter is cleared at once, so that a later request with the same value is a change
    // again and reopens the form.
    router.setParams({ open: undefined });
    editor.catchUp();
    setOpen(true);
  }, [asked, editor]);

  // A draft that already has a submission can be sent again but not altered: isLocked includes
  // this, isSaveDisabled does not.
  const isFrozen = !!value?.submission;
  const isUnavailable = saving.isBusy || !value || error === 'read';

  async function store(): Promise<void> {
    // The checks run in order and stop at the first that fails, so the worker sees one warning at
    // a time. Without a draft or a complete owner nothing happens at all.
    if (!value || !isCompleteOwner(owner)) return;
    if (!siteId) return warn('Alege o locație');
    if (!value.workDescription.trim()) return warn('Adaugă o descriere a lucrărilor');
    // Only null counts as a refusal; whatever else the parser returns is let through.
    if (parseJournalTemperature(value.temperature) === null) {
      return warn('Introdu o temperatură între -80 și 80 °C.');
    }
    // Tells the catch below on which side of the queueing the failure came: before it the save is
    // unconfirmed, after it only the draft could not be closed.
    let isRecorded = false;
    try {
      const draft = await editor.prepare(siteId);
      await screen.createDailyLog(journalDraftCreateInput(owner, draft));
      isRecorded = true;
      // Must come after createDailyLog, or a failed save would lose the text. The revision is that
      // of the prepared draft, so it names what was queued and not whatever the draft is by now.
      await editor.clearAfterQueue(draft.revision);
      if (!isShown.current) return;
      hapticService.success();
      // Moves the screen to the site just written about, so that the new entry is in view.
      screen.selectLocation(siteId);
      setOpen(false);
      if (!isOnline) {
        const message = 'Înregistrarea a fost salvată local și va fi sincronizată când revii online.';
        void alertService.show({ title: 'Salvat local', message });
      }
    } catch {
      if (!isShown.current) return;
      warn(
        isRecorded
          ? 'Înregistrarea este salvată pe telefon. Ciorna nu a putut fi închisă; reîncearcă folosind aceleași date.'
          : 'Nu am putut confirma salvarea. Datele rămân în formular; reîncearcă.',
      );
    }
  }

  return {
    value,
    status,
    error,
    isOpen,
    isAsking,
    isBusy: saving.isBusy,
    isFrozen,
    meant,
    siteId,
    // Where the worker was then, also when he has been moved since.
    locations: withFormer(ownSites, siteId ? [siteId] : [], screen.nameOfSite),
    isSiteGone: !!siteId && isRead(screen.sitesState) && !ownSites.some(({ id }) => id === siteId),
    makeTodays: place.makeTodays,
    isLocked: isUnavailable || isFrozen,
    isSaveDisabled: isUnavailable,
    open() {
      hapticService.light();
      setAsking(false);
      setOpen(true);
    },
    // The ref is read and not isBusy, since it already holds between the start of a save and the
    // next render.
    type(patch: Partial<JournalDraft>) {
      if (!saving.isRunning.current) place.edit(patch);
    },
    choose(patch: Partial<JournalDraft>) {
      if (saving.isRunning.current) return;
      place.edit(patch);
      hapticService.light();
    },
    chooseSite(id: string) {
      if (saving.isRunning.current) return;
      place.chooseSite(id);
      hapticService.light();
    },
    save: () => void saving.run(store),
    /** Also by the phone's Back key. What was typed is only given up when the worker says so. */
    close() {
      if (saving.isRunning.current) return;
      // Closing while the question is shown takes the question away and returns to the text; it
      // does not count as a yes. An untouched draft is left without asking.
      if (isAsking) setAsking(false);
      else if (value && editor.isBegun) {
        Keyboard.dismiss();
        setAsking(true);
      } else {
        editor.leave();
        setOpen(false);
      }
    },
    ask: () => setAsking(true),
    keepEditing: () => setAsking(false),
    // The question goes first, but the form closes only once the draft is really discarded; after
    // a failure it stays open with the text.
    async discard() {
      setAsking(false);
      try {
        await editor.discard();
        setOpen(false);
      } catch {
        warn('Ciorna nu este salvată încă. Textul rămâne în editor; reîncearcă.');
      }
    },
    // The rejection is caught here so that it does not surface as an unhandled one.
    retry: () => void editor.retry().catch(() => undefined),
  };
}
