/*
 * Lays out the internal screen for collecting activity samples. It has two modes: recording a
 * chosen activity, or saving a correction when the model got the current one wrong. State and
 * handlers come from useCalibration, and this code only passes them to the controls and decides
 * which are locked.
 */
import { Choices } from '@/components/fieldWork/pieces';
import { InternalRoute } from '@/components/InternalRoute';
import { ListTitle } from '@/components/list';
import { type } from '@/components/pageStyles';
import { SectionLabel } from '@/components/SectionLabel';
import { FontScaleText } from '@/components/text';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { useMobileCopy } from '@/i18n';
import type { SessionOwner } from '@/store/authStore';
import { ToolPage } from '../tabs/ToolPage';
import { CollectionStats } from './CollectionStats';
import { MODES, PLACEMENTS } from './calibrationRules';
import { ActivityGrid } from './choices';
import { RecordingControl } from './RecordingControl';
import { useCalibration } from './useCalibration';

/**
 * The content is keyed by company and worker, so a change of account mounts it afresh, and no
 * choice or recording state of one worker carries over to the next.
 */
export function CalibrationScreen() {
  const { copy } = useMobileCopy();
  const { companyId, workerId } = useSessionOwner();
  return (
    <InternalRoute message={copy('Calibrarea e o unealtă pentru echipa tehnică — nu ai nimic de făcut aici.')}>
      <CalibrationScreenContent key={`${companyId}:${workerId}`} companyId={companyId} workerId={workerId} />
    </InternalRoute>
  );
}

function CalibrationScreenContent({ workerId, companyId }: SessionOwner) {
  const { copy } = useMobileCopy();
  const calibration = useCalibration(workerId, companyId);
  // Authorisation does not hide the screen. It changes the subtitle and blocks starting a
  // recording and saving corrections, while the choices and statistics stay usable.
  const { isAuthorised, isRecording, mode, placement, activity, stats } = calibration;
  const subtitle = isAuthorised
    ? copy('Colectare date pentru antrenare model')
    : copy(
        'Antrenarea modelului necesită o autorizare separată. Pontajul și recunoașterea activității în program rămân disponibile.',
      );
  // The options appear in the order in which the labels are written in the record. The cast is
  // needed because Object.keys is typed as plain strings.
  const offered = <Key extends string>(labels: Record<Key, string>) =>
    (Object.keys(labels) as Key[]).map((value) => ({ value, text: copy(labels[value]) }));
  // Mode, placement and activity are locked while recording, so they cannot change halfway
  // through. The correction grid marks no chosen activity, because a press there is handled at
  // once as a correction instead of being kept as a selection. The statistics appear only once
  // there are some.
  return (
    <ToolPage head={<ListTitle subtitle={subtitle} title={copy('Calibrare ML')} />} testID="calibration-screen">
      <Choices chosen={mode} isDisabled={isRecording} onChoose={calibration.setMode} options={offered(MODES)} />
      <Choices
        chosen={placement}
        isDisabled={isRecording}
        isOneRow
        label={copy('Poziție telefon')}
        onChoose={calibration.setPlacement}
        options={offered(PLACEMENTS)}
      />
      {mode === 'record' ? (
        <>
          <SectionLabel title={copy('Selectați activitatea')} />
          <ActivityGrid chosen={activity} isDisabled={isRecording} onPress={calibration.setActivity} />
          <RecordingControl calibration={calibration} />
        </>
      ) : (
        <>
          <SectionLabel title={copy('Corectare predicție ML')} />
          <FontScaleText style={type.small}>
            {copy(
              'Dacă modelul ML clasifică greșit activitatea curentă, apăsați pe activitatea corectă pentru a salva o corecție. Aceste corecții sunt cele mai valoroase date de antrenare.',
            )}
          </FontScaleText>
          <ActivityGrid isDisabled={!isAuthorised} onPress={calibration.handleCorrection} />
        </>
      )}
      {stats && <CollectionStats onClear={calibration.handleClearSynced} stats={stats} />}
    </ToolPage>
  );
}
