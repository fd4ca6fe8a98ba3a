/*
 * Draws the report that a worker sends in for checking: the day it is meant for, hours, photos and
 * an optional note. Values and actions come from the sheet state, so nothing typed is held here
 * and the form can be taken down without losing it by itself. Its own part is to scroll itself
 * into view when it appears.
 */
import { useRef } from 'react';
import { type LayoutChangeEvent, View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import { Button } from '../../Button';
import { Heading } from '../../Heading';
import { type } from '../../pageStyles';
import { TextField } from '../../TextField';
import { CopyText } from '../../text';
import { useSheetScroll } from '../../WorkerSheet';
import { MeantDay } from '../EntryDay';
import { LucrareHoursField } from '../lucrare/LucrareHoursField';
import { LucrarePhotoStrip } from '../lucrare/LucrarePhotoStrip';
import { fieldLayout } from '../pieces';
import type { TaskSheetState } from './useTaskSheet';

export function ReportForm({ sheet, projectName }: { sheet: TaskSheetState; projectName: string | null }) {
  const { copy } = useMobileCopy();
  // While the sheet is busy the fields are locked, so what is seen stays what is being sent. A
  // photo that is still uploading holds back only the send button.
  const { hours, photos, isBusy } = sheet;
  const scrollTo = useSheetScroll();
  // Layout is reported again whenever the card changes size or place, for example when a warning
  // appears. Without this mark the sheet would jump back to the top of the form in the middle of
  // typing. A ref is enough, as nothing drawn depends on it, and a form that is mounted anew
  // scrolls again.
  const hasOpened = useRef(false);
  /** It opens at the sheet's lower edge: without this nothing seems to happen. */
  function open({ nativeEvent }: LayoutChangeEvent): void {
    if (!hasOpened.current) scrollTo(nativeEvent.layout.y);
    hasOpened.current = true;
  }
  return (
    <View onLayout={open} style={fieldLayout.card}>
      <Heading text={copy('Raport pentru verificare')} />
      <CopyText style={type.small}>
        Acest raport nu aprobă automat lucrarea. Șeful de șantier o verifică înainte de închidere.
      </CopyText>
      <MeantDay earlierDay={hours.earlierDay} meant={hours.meant} onToday={sheet.makeTodays} />
      <LucrareHoursField
        hours={hours.day}
        isDisabled={isBusy}
        onChangeText={hours.type}
        projectName={projectName}
        value={hours.text}
      />
      <LucrarePhotoStrip disabled={isBusy} required={sheet.requiresPhoto} strip={photos} />
      <TextField
        isDisabled={isBusy}
        label={copy('Observații (opțional)')}
        maxLength={500}
        multiline
        numberOfLines={3}
        onChangeText={sheet.setNote}
        placeholder={copy('Ce ai făcut? Ai întâmpinat probleme?')}
        value={sheet.note}
      />
      <Button
        icon="send"
        isBusy={isBusy}
        isDisabled={sheet.blocked || photos.uploading}
        label={copy(isBusy ? 'Se trimite…' : 'Trimite spre verificare')}
        onPress={sheet.sendReport}
      />
    </View>
  );
}
