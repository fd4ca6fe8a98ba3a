/*
 * Tells the interface about newer versions and carries out the worker's choice. A mandatory
 * version rules out updates over the air: the hook then skips its own check, and the download
 * action opens a link. Otherwise an update is looked for and fetched quietly at mount, while the
 * download action fetches it with visible progress and then offers a restart.
 */
import { useCallback, useEffect, useState } from 'react';
import { links } from '#platform/links';
import { updates } from '#platform/updates';
import { alertService } from '@/services/feedback/alertService';
import { restartApplication } from '@/services/foundation/restartApplication';
import { checkMandatoryVersion } from '@/services/workerSession/appVersionGate';
import { attempt } from '@/utils/attempt';

export interface AppUpdateState {
  isUpdateAvailable: boolean;
  isDownloading: boolean;
  /** This build may no longer be used. */
  isMandatoryUpdate: boolean;
  mandatoryMinVersionCode: number;
  currentVersionCode: number;
  downloadUpdate: () => Promise<void>;
  openMandatoryUpdateLink: () => Promise<void>;
}

/**
 * Whatever is not exactly true counts as no, so a failing check switches updates off.
 */
const canUpdate = () => attempt(() => updates.isEnabled()) === true;

/**
 * Catches its own failures and shows them, so callers need not handle a rejection.
 */
async function openMandatoryUpdateLink(): Promise<void> {
  try {
    await links.open(checkMandatoryVersion().downloadUrl);
  } catch (error) {
    const reason = (error as Error | undefined)?.message || 'Eroare necunoscută';
    void alertService.show({ title: 'Eroare', message: `Nu s-a putut deschide link-ul de actualizare: ${reason}` });
  }
}

async function offerRestart(): Promise<void> {
  const answer = await alertService.show({
    title: '✅ Actualizare Descărcată',
    message: 'Aplicația va fi repornită pentru a aplica actualizarea.',
    buttons: ['Mai târziu', 'Repornește Acum'],
  });
  // Buttons count from 0, so 1 is the restart. Any other answer leaves the application running.
  if (answer === 1 && canUpdate()) await restartApplication();
}

/** Looks once for a newer version: one that must be installed, or one that comes over the air. */
export function useAppUpdates(): AppUpdateState {
  // Passed as a function, the check runs for the first render only, and its verdict holds while
  // the component lives.
  const [{ isMandatory, minVersion, currentVersion }] = useState(checkMandatoryVersion);
  const [isUpdateAvailable, setUpdateAvailable] = useState(isMandatory);
  const [isDownloading, setDownloading] = useState(false);

  useEffect(() => {
    if (isMandatory || !canUpdate()) return;
    const lookForUpdate = async () => {
      if (!(await updates.check()).isAvailable) return;
      // Set before the fetch, so the update stays on offer even if this quiet download fails.
      setUpdateAvailable(true);
      await updates.fetch();
    };
    // Nobody asked for this look, so its failure is not shown, unlike that of downloadUpdate.
    lookForUpdate().catch(() => undefined);
  }, [isMandatory]);

  const downloadUpdate = useCallback(async () => {
    if (isMandatory) return openMandatoryUpdateLink();
    if (!canUpdate()) return;
    setDownloading(true);
    try {
      await updates.fetch();
      // Not awaited, so the download counts as finished while the question is still open.
      void offerRestart().catch(() => undefined);
    } catch {
      void alertService.show({
        title: 'Eroare',
        message: 'Nu s-a putut descărca actualizarea. Încearcă din nou.',
      });
    } finally {
      setDownloading(false);
    }
  }, [isMandatory]);

  return {
    isUpdateAvailable,
    isDownloading,
    isMandatoryUpdate: isMandatory,
    mandatoryMinVersionCode: isMandatory ? minVersion : 0,
    currentVersionCode: isMandatory ? currentVersion : 0,
    downloadUpdate,
    openMandatoryUpdateLink,
  };
}
