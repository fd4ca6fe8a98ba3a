/*
 * Covers the application with a demand to install a newer build, when either the update state or
 * the server calls for it. In all other cases it renders nothing. The download and its progress
 * belong to the update state that is passed in, and this component just shows them.
 */
import { Button } from '@/components/Button';
import { FullScreenNotice } from '@/components/FullScreenNotice';
import type { AppUpdateState } from '@/hooks/useAppUpdates';
import { useMobileCopy } from '@/i18n';
import { VisitOfEndedSession } from '../session/VisitOfEndedSession';

interface MandatoryUpdateGateProps {
  updateState: AppUpdateState;
  /** The server refuses this version. */
  authUpgradeRequired?: boolean;
}

/** The build is too old to be used. Only the download page helps: an update over the air cannot replace the build. */
export function MandatoryUpdateGate({ updateState, authUpgradeRequired = false }: MandatoryUpdateGateProps) {
  const { copy } = useMobileCopy();
  const { isDownloading, isMandatoryUpdate, currentVersionCode, mandatoryMinVersionCode } = updateState;
  // Either reason is enough by itself.
  if (!isMandatoryUpdate && !authUpgradeRequired) return null;

  // The server's refusal goes first when both reasons hold, and its text names no versions. In the
  // other text a version code that is missing or 0 is shown as "?".
  const text = authUpgradeRequired
    ? copy('Această versiune APK este veche. Instalează ultima versiune pentru a continua pontajul.')
    : copy('Folosești o versiune veche ({{current}}). Pentru a continua, instalează cel puțin versiunea {{minimum}}.', {
        current: currentVersionCode || '?',
        minimum: mandatoryMinVersionCode || '?',
      });
  // The button shows itself busy while the download is being prepared, with a label to match.
  return (
    <FullScreenNotice title={copy('Actualizare obligatorie')} text={text}>
      <VisitOfEndedSession hasToUpdate />
      <Button
        icon="download-outline"
        label={isDownloading ? copy('Se pregătește actualizarea...') : copy('Instalează actualizarea')}
        isBusy={isDownloading}
        onPress={updateState.openMandatoryUpdateLink}
      />
    </FullScreenNotice>
  );
}
