/*
 * Holds the parts of the detail page that do not depend on the kind of subject: the head with
 * title and status, the list of facts, and the buttons that lead to other pages. Each takes the
 * same snapshot and keeps no state, so a new snapshot is enough to redraw them. Titles and status
 * words come from the fieldSubjects service, rows and icons from detailRules, and the buttons
 * navigate through the router.
 */
import { router } from 'expo-router';
import { StyleSheet, View } from 'react-native';
import { AuroraRule } from '@/components/Aurora';
import { Button } from '@/components/Button';
import { LucrareReviewNote } from '@/components/fieldWork/lucrare/LucrareReviewNote';
import { FactRow, fieldLayout } from '@/components/fieldWork/pieces';
import { PageTitle } from '@/components/Heading';
import { Icon } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import {
  fieldSubjectStatus,
  fieldSubjectStatusLabel,
  fieldSubjectSummary,
  fieldSubjectTitle,
  type ShownSubject,
  showsReworkNote,
} from '@/services/fieldWork/fieldSubjects';
import { GN_ACCENTS, TONES } from '@/theme/ink';
import { dropUndefined, finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import { detailIcon, payloadRows, statusIcon } from './detailRules';

type Props = { snapshot: ShownSubject };

export function SubjectHead({ snapshot }: Props) {
  const { locale } = useMobileCopy();
  // The payload is plain data, so these values are narrowed where they are used: a date that is
  // not a finite number or a name that is blank reaches the note as null.
  const { completionReviewNote: note, completionReviewedByName: by, completionReviewedAt: at } = snapshot.payload;
  const status = fieldSubjectStatus(snapshot);
  // Amber marks the two states in which the work is held up or sent back; any other status gets
  // the steel accent. The ring, the icon and the status text share this colour.
  const color = status === 'blocked' || status === 'rework_requested' ? TONES.amber.base : GN_ACCENTS.steel;
  return (
    <>
      <View style={fieldLayout.group}>
        <PageTitle text={fieldSubjectTitle(snapshot)} />
        <View style={layout.row}>
          <View style={[styles.ring, { borderColor: color }]}>
            <Icon name={statusIcon(status)} size={16} color={color} />
          </View>
          <FontScaleText style={[type.strong, layout.grow, { color }]}>
            {fieldSubjectStatusLabel(snapshot)}
          </FontScaleText>
        </View>
      </View>
      <AuroraRule />
      {snapshot.subject.subjectType === 'task' && showsReworkNote(status, note) && (
        <LucrareReviewNote
          locale={locale}
          note={String(note)}
          reviewedAt={finiteOrNull(at)}
          reviewerName={trimmedOrNull(by)}
        />
      )}
      <FontScaleText style={type.muted}>{fieldSubjectSummary(snapshot)}</FontScaleText>
    </>
  );
}

export function SubjectFacts({ snapshot }: Props) {
  const { copy, locale } = useMobileCopy();
  // Rows without a value are already filtered out here, so an empty list means that the payload
  // had nothing to show for this kind of subject, and the text about partial data takes the place
  // of the list.
  const rows = payloadRows(snapshot, locale);
  if (rows.length === 0) {
    return (
      <CopyText style={type.small}>
        Serverul a trimis doar date parțiale. Identitatea și revizia sunt păstrate; nu inventăm detalii.
      </CopyText>
    );
  }
  // The untranslated label does three jobs: it is the React key, it picks the icon, and it is what
  // copy looks up. Labels must therefore be unique within one kind of subject. The row 'Defect' is
  // the one exception in wording: it is shown as 'Starea defectului' but keeps its key and icon
  // lookup.
  return (
    <View style={fieldLayout.group}>
      {rows.map(({ label, value }) => (
        <FactRow
          icon={detailIcon(label)}
          key={label}
          label={copy(label === 'Defect' ? 'Starea defectului' : label)}
          value={value}
        />
      ))}
    </View>
  );
}

export function WaysOn({ snapshot }: Props) {
  const { copy } = useMobileCopy();
  const { subjectType, subjectId, projectId } = snapshot.subject;
  const contextTitle = fieldSubjectTitle(snapshot);
  // These become the parameters of the conversation route. A null projectId is turned into
  // undefined first, so that dropUndefined can treat it as absent; a subject without a project is
  // then opened without one.
  const about = dropUndefined({ subjectType, subjectId, projectId: projectId ?? undefined, contextTitle });
  return (
    <>
      {subjectType === 'material_request' && (
        <Button label={copy('Vezi toate cererile de materiale')} onPress={() => router.push('/materiale')} />
      )}
      {subjectType === 'document' && (
        <Button
          label={copy('Verifică și semnează')}
          onPress={() => router.push({ pathname: '/documente-teren', params: { submissionId: subjectId } })}
        />
      )}
      <Button
        icon="chatbubble-outline"
        label={copy('Deschide conversația')}
        onPress={() => router.push({ pathname: '/conversatie', params: about })}
        variant="secondary"
      />
    </>
  );
}

/**
 * The radius is half of the width and height, which makes the ring a circle.
 */
const styles = StyleSheet.create({
  ring: { width: 32, height: 32, borderRadius: 16, borderWidth: 1, alignItems: 'center', justifyContent: 'center' },
});
