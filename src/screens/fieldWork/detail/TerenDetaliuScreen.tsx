/*
 * Opens one subject from the route's parameters, reads it through useSubjectDetail and draws the
 * page that fits its state and kind. Subject passes the same detail object to the hooks for tasks,
 * issues and equipment, and hands their results to the matching panel. The page goes from loading
 * or a failed read to either the full subject or a notice that it is no longer active. A task's
 * unsent report is still offered on that notice, and also below a closed task.
 */
import { useLocalSearchParams } from 'expo-router';
import type { ReactNode } from 'react';
import { ActivityIndicator } from 'react-native';
import { OutboxStopped } from '@/components/fieldWork/OutboxStopped';
import { Banner, type DetailMessage } from '@/components/fieldWork/pieces';
import { TaskPendingStatus } from '@/components/fieldWork/TaskPendingStatus';
import { CentredNotice } from '@/components/hours/CentredNotice';
import { Icon } from '@/components/Icon';
import { Page, type PageProps } from '@/components/Page';
import { SignedInRoute } from '@/components/SignedInRoute';
import type { FieldSubjectType } from '@/database/mobileAgentV1';
import { useReadOnSight } from '@/hooks/useReadOnSight';
import { useMobileCopy } from '@/i18n';
import { FIELD_SUBJECT_SECTIONS, fieldSubjectStatus, isClosedTaskStatus } from '@/services/fieldWork/fieldSubjects';
import { GN_ACCENTS, TONES } from '@/theme/ink';
import { oneParam, subjectTypeParam } from '../../routeParams';
import { EquipmentPanel } from './EquipmentPanel';
import { IssuePanel } from './IssuePanel';
import { SubjectFacts, SubjectHead, WaysOn } from './SubjectParts';
import { TaskPanel } from './TaskPanel';
import { UnsentReport } from './UnsentReport';
import { useEquipmentActions } from './useEquipmentActions';
import { useIssueActions } from './useIssueActions';
import { type AskedSubject, useSubjectDetail } from './useSubjectDetail';
import { useTaskActions } from './useTaskActions';

/** One subject as the phone has it, and what the worker does with it. Nothing typed goes along to another, or to another worker. */
export function TerenDetaliuScreen() {
  const params = useLocalSearchParams();
  // Both parts are needed to ask for a subject. If either is missing, the inactive notice is shown
  // without starting a read.
  const [subjectType, subjectId] = [subjectTypeParam(params.subjectType), oneParam(params.subjectId)];
  if (!subjectType || !subjectId) return <Inactive />;
  // The key changes with the type or the id, so React mounts a new Subject and the state of its
  // hooks starts afresh. Writing the pair as JSON keeps its parts apart: ["task","5"] cannot run
  // together with another pair in the way that plain joined text could.
  return (
    <SignedInRoute>
      <Subject key={JSON.stringify([subjectType, subjectId])} subjectId={subjectId} subjectType={subjectType} />
    </SignedInRoute>
  );
}

/**
 * The hooks for the three kinds run on every render, whatever the subject is, because React needs
 * the same hooks in the same order each time. They must stay above the early returns below; which
 * result is used is decided in the JSX.
 */
function Subject(asked: AskedSubject) {
  const { copy } = useMobileCopy();
  const detail = useSubjectDetail(asked);
  const task = useTaskActions(detail);
  const issue = useIssueActions(detail);
  const equipment = useEquipmentActions(detail);
  const { snapshot, subjectType, message, isBusy, waitingCount } = detail;
  // The id is handed over only once the read has succeeded; until then the list holds null, so a
  // page that is loading or has failed does not report its subject as seen.
  useReadOnSight([detail.state === 'ready' ? asked.subjectId : null]);

  // Any state other than 'ready' and 'loading' is shown as an error, with reloadSubject as the way
  // to try again.
  if (detail.state !== 'ready') {
    return (
      <SubjectPage>
        {detail.state === 'loading' ? (
          <ActivityIndicator color={TONES.blue.base} size="large" />
        ) : (
          <TaskPendingStatus state="error" onCheck={detail.reloadSubject} />
        )}
      </SubjectPage>
    );
  }
  const isTask = subjectType === 'task';
  // A subject that the phone does not have and one that is marked as deleted end in the same
  // notice. The type comes from the snapshot, so the title falls back to 'Detaliu' when there is
  // none. For a task, the unsent report is added so that typed words and photos can still be
  // brought to the office.
  if (!snapshot || snapshot.deletedAt !== null) {
    return (
      <Inactive message={message} subjectType={snapshot?.subject.subjectType}>
        {isTask && <UnsentReport detail={detail} task={task} />}
      </Inactive>
    );
  }

  // An error goes into the page's message for every kind of subject. Any other message about a
  // task is passed as answeredAtTop instead, so it is not given twice; for other kinds it stays in
  // message. With no message at all, both props end up null.
  const isToldAtTop = isTask && message?.kind !== 'error';
  return (
    <SubjectPage
      subjectType={subjectType}
      message={isToldAtTop ? null : message}
      answeredAtTop={isToldAtTop ? message : null}
    >
      <SubjectHead snapshot={snapshot} />
      {isTask && <TaskPendingStatus {...task.pendingStatus} />}
      {waitingCount > 0 && (
        <Banner
          icon="phone-portrait-outline"
          text={copy('{{count}} acțiuni sunt salvate pe telefon și se trimit automat.', { count: waitingCount })}
        />
      )}
      <OutboxStopped actions={detail.stoppedEntries} onRetry={detail.retryStopped} />
      <SubjectFacts snapshot={snapshot} />
      {isTask && <TaskPanel actions={task} isBusy={isBusy} task={snapshot} />}
      {isTask && isClosedTaskStatus(fieldSubjectStatus(snapshot)) && <UnsentReport detail={detail} task={task} />}
      {subjectType === 'issue' && <IssuePanel actions={issue} isBusy={isBusy} issue={snapshot.payload} />}
      {subjectType === 'equipment' && <EquipmentPanel actions={equipment} isBusy={isBusy} />}
      <WaysOn snapshot={snapshot} />
    </SubjectPage>
  );
}

/**
 * Takes title and icon from the section that matches the type. Without a type or a match they fall
 * back to 'Detaliu' and the briefcase. The title is left out of the accepted props, so callers
 * cannot set it, but the remaining props are spread last and a given action would replace the
 * icon.
 */
function SubjectPage({ subjectType, ...page }: Omit<PageProps, 'title'> & { subjectType?: FieldSubjectType }) {
  const { copy } = useMobileCopy();
  const section = FIELD_SUBJECT_SECTIONS.find(({ type }) => type === subjectType);
  const icon = <Icon name={section?.icon ?? 'briefcase-outline'} size={24} color={GN_ACCENTS.steel} />;
  return <Page title={copy(section?.label ?? 'Detaliu')} action={icon} {...page} />;
}

interface InactiveProps {
  subjectType?: FieldSubjectType;
  message?: DetailMessage | null;
  children?: ReactNode;
}

/**
 * Serves two cases: a route without a usable subject, where no props are given, and a subject that
 * is gone, where the message and an unsent report may come along. The children stand below the
 * notice.
 */
function Inactive({ subjectType, message, children }: InactiveProps) {
  const { copy } = useMobileCopy();
  return (
    <SubjectPage subjectType={subjectType} message={message}>
      <CentredNotice
        body={copy('Poate fi anulat, reasignat sau încă nesincronizat pe acest telefon.')}
        icon="archive-outline"
        title={copy('Elementul nu mai este activ')}
      />
      {children}
    </SubjectPage>
  );
}
