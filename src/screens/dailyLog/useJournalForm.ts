import { router, useLocalSearchParams } from 'expo-router';
import { useEffect, useRef, useState } from 'react';
import { Keyboard } from 'react-native';
import { useJournalDraft } from '@/hooks/dailyLog/useJournalDraft';
import { useOneAtATime } from '@/hooks/fieldWork/useOneAtATime';
import { hapticService } from '@/services/feedback';
import { alertService } from '@/services/feedback/alertService';
import type { JournalDraftPatch } from '@/services/fieldWork/workerDailyLogs/journalDraftEditor';
import {
  hasJournalDraftEdits,
  journalDraftCreateInput,
  parseJournalTemperature,
} from '@/services/fieldWork/workerDailyLogs/journalDraftService';
import { isCompleteOwner } from '@/store/authStore';
import { journalToday } from './journalRules';
import type { DailyLogState } from './useDailyLog';

export type JournalFormState = ReturnType<typeof useJournalForm>;

const warn = (message: string) => void alertService.show({ title: 'Eroare', message });

export function useJournalForm(screen: DailyLogState) {
  const { owner, locations, isAuthoritative, projectId: viewedId, isOnline } = screen;
  const { value, status, error, editor } = useJournalDraft(owner.companyId, owner.workerId);
  const [isOpen, setOpen] = useState(false);
  const [isAsking, setAsking] = useState(false);
  const saving = useOneAtATime();
  const isShown = useRef(true);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  const start = () => editor.start(viewedId, journalToday()).catch(() => undefined);
  const needsLocation = value?.projectId === null && viewedId !== null;
  const isToBegin = isOpen && status === 'saved' && (value?.date === null || needsLocation);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was read after the form opened is taken up once
  useEffect(() => {
    if (isToBegin) void start();
  }, [isToBegin]);

  const { open: asked } = useLocalSearchParams();
  // What was refused has been put back into the draft, below this screen's hands.
  useEffect(() => {
    if (asked !== 'entry') return;
    router.setParams({ open: undefined });
    editor.catchUp();
    setOpen(true);
  }, [asked, editor]);

  const isFrozen = !!value?.submission;
  const isLocationMissing = !!value?.projectId && !locations.some(({ _id }) => _id === value.projectId);
  const isBlocked = isLocationMissing && isAuthoritative && !isFrozen;
  const isUnavailable = saving.isBusy || !value || error === 'read';

  async function store(): Promise<void> {
    if (!value || isBlocked || !isCompleteOwner(owner)) return;
    if (!value.projectId) return warn('Alege o locație');
    if (!value.workDescription.trim()) return warn('Adaugă o descriere a lucrărilor');
    if (parseJournalTemperature(value.temperature) === null) {
      return warn('Introdu o temperatură între -80 și 80 °C.');
    }
    let isRecorded = false;
    try {
      const draft = await editor.prepare();
      await screen.createDailyLog(journalDraftCreateInput(owner, draft));
      isRecorded = true;
      await editor.clearAfterQueue(draft.revision);
      if (!isShown.current) return;
      hapticService.success();
      screen.selectLocation(draft.projectId);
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
    isLocationMissing,
    isLocked: isUnavailable || isFrozen,
    isSaveDisabled: isUnavailable || isBlocked,
    open() {
      hapticService.light();
      setAsking(false);
      setOpen(true);
      void start();
    },
    type(patch: JournalDraftPatch) {
      if (!saving.isRunning.current) editor.update(patch, journalToday());
    },
    choose(patch: JournalDraftPatch) {
      if (saving.isRunning.current) return;
      editor.update(patch, journalToday());
      hapticService.light();
    },
    save: () => void saving.run(store),
    /** Also by the phone's Back key. What was typed is only given up when the worker says so. */
    close() {
      if (saving.isRunning.current) return;
      if (isAsking) setAsking(false);
      else if (value && hasJournalDraftEdits(value)) {
        Keyboard.dismiss();
        setAsking(true);
      } else setOpen(false);
    },
    ask: () => setAsking(true),
    keepEditing: () => setAsking(false),
    async discard() {
      setAsking(false);
      try {
        await editor.discard();
        setOpen(false);
      } catch {
        warn('Ciorna nu este salvată încă. Textul rămâne în editor; reîncearcă.');
      }
    },
    retry: () => void editor.retry().catch(() => undefined),
  };
}
