import { ActivityIndicator } from 'react-native';
import { Button } from '@/components/Button';
import { Icon } from '@/components/Icon';
import type { AppUpdateState } from '@/hooks/useAppUpdates';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS } from '@/theme/ink';
import { VisitOfEndedSession } from '../session/VisitOfEndedSession';
import { FullScreenNotice } from './FullScreenNotice';

interface MandatoryUpdateGateProps {
  updateState: AppUpdateState;
  /** The server refuses this version. */
  authUpgradeRequired?: boolean;
}

/** The build is too old to be used. Only the download page helps: an update over the air cannot replace the build. */
export function MandatoryUpdateGate({ updateState, authUpgradeRequired = false }: MandatoryUpdateGateProps) {
  const { copy } = useMobileCopy();
  const { isDownloading, isMandatoryUpdate, currentVersionCode, mandatoryMinVersionCode } = updateState;
  if (!isMandatoryUpdate && !authUpgradeRequired) return null;

  const text = authUpgradeRequired
    ? copy('Această versiune APK este veche. Instalează ultima versiune pentru a continua pontajul.')
    : copy('Folosești o versiune veche ({{current}}). Pentru a continua, instalează cel puțin versiunea {{minimum}}.', {
        current: currentVersionCode || '?',
        minimum: mandatoryMinVersionCode || '?',
      });
  return (
    <FullScreenNotice title={copy('Actualizare obligatorie')} text={text}>
      <VisitOfEndedSession hasToUpdate />
      <Button
        label={isDownloading ? copy('Se pregătește actualizarea...') : copy('Instalează actualizarea')}
        isDisabled={isDownloading}
        onPress={updateState.openMandatoryUpdateLink}
      >
        {isDownloading ? (
          <ActivityIndicator size="small" color={GN_ACCENTS.onLime} />
        ) : (
          <Icon name="download-outline" size={20} color={GN_ACCENTS.onLime} />
        )}
      </Button>
    </FullScreenNotice>
  );
}
