/*
 * Makes the short lists of what a worker has to do now and tomorrow. Proof requests, tasks and
 * shifts are each turned into items of one shape, joined in that order, then split by their day
 * label and cut to length. Because the cut comes last, the joining order is the priority: three
 * open proof requests leave no room for a task or a shift. The time is passed in, so one call uses
 * the same moment throughout.
 */
import type { FieldSubjectSnapshot } from '@/database/mobileAgentV1';
import { copy } from '@/i18n/copy';
import { fieldSubjectStatus, fieldSubjectTitle } from '@/services/fieldWork/fieldSubjects';
import type { ConversationMessage } from '@/services/mobileAgent/conversationMessages';
import { isShiftOver } from '@/services/sites/siteProgram';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import { finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import type { OfficeMoment } from '@/utils/time';
import { listShiftsOfDate, type WorkerSchedule } from '@/utils/workerSchedule';

export interface HomeWorkItem {
  /**
   * Begins with the kind, which keeps a task and a proof with equal ids apart when both are in one
   * list.
   */
  id: string;
  kind: 'proof' | 'task' | 'shift';
  title: string;
  /**
   * Empty for a task that names no project.
   */
  detail: string;
  /** This and the action are source texts for the lookup. */
  when: 'Acum' | 'De făcut' | 'Mâine';
  action: string;
  /**
   * Together with the params this is all that is needed to open the item's screen.
   */
  route: string;
  params: Record<string, string>;
  /**
   * Set for tasks alone; the workbench collects the ids of its tasks by it.
   */
  taskId?: string;
}

export interface HomeWorkPlan {
  /**
   * Holds both 'Acum' and 'De făcut'; only 'Mâine' goes to the other list.
   */
  now: HomeWorkItem[];
  tomorrow: HomeWorkItem[];
}

export interface HomeWork {
  schedule: WorkerSchedule | null | undefined;
  projects: readonly BootstrapProject[];
  /** The server has answered: a remembered schedule sends nobody anywhere. */
  ready: boolean;
}

export interface WorkbenchInput {
  companyId: string | null | undefined;
  workerId: string | null | undefined;
  subjects: readonly FieldSubjectSnapshot[];
  /** Oldest first. */
  messages: readonly ConversationMessage[];
  /**
   * Without it the plan has proofs and tasks but no shifts.
   */
  work?: HomeWork;
  now: OfficeMoment;
}

const MOST = { now: 3, tomorrow: 2 };
const HALF_DAY_MS = 43_200_000;
const OPEN = 'Deschide lucrarea';

/** Of every status in which a task is open. */
const TASK_ACTIONS = new Map([
  ['in_progress', 'Continuă lucrarea'],
  ['rework_requested', 'Vezi ce trebuie refăcut'],
  ['blocked', 'Vezi ce o blochează'],
  ['pending', OPEN],
  ['assigned', OPEN],
  ['accepted', OPEN],
  ['paused', OPEN],
]);
/** Listed first and in this order, whenever they are due. */
const UNDER_WAY = ['in_progress', 'rework_requested'];

export function homeWorkbenchItems(input: WorkbenchInput): HomeWorkPlan {
  const today = toRomaniaDateKey(input.now);
  // Both keys come from the same moment and are Romanian calendar days, whatever time zone the
  // phone is set to.
  const tomorrow = addDaysToKey(today, 1);
  const items = [
    ...proofItems(input.messages),
    ...taskItems(input, tomorrow),
    ...shiftItems(input, today, 'De făcut'),
    ...shiftItems(input, tomorrow, 'Mâine'),
  ];
  return {
    now: items.filter(({ when }) => when !== 'Mâine').slice(0, MOST.now),
    tomorrow: items.filter(({ when }) => when === 'Mâine').slice(0, MOST.tomorrow),
  };
}

function proofItems(messages: readonly ConversationMessage[]): HomeWorkItem[] {
  const photos = messages.filter(({ direction, mediaKind }) => direction === 'from_worker' && mediaKind === 'photo');
  return messages.flatMap<HomeWorkItem>(({ direction, intent, messageId, threadId, body, context }) => {
    // Both ids are needed to match replies and to open the conversation at the request, so a
    // request lacking either gives no item.
    if (direction !== 'to_worker' || intent !== 'proof_request' || !messageId || !threadId) return [];
    const replies = photos.filter((photo) => photo.threadId === threadId && photo.replyToMessageId === messageId);
    // One photo that is done settles the request, even if a later one failed.
    if (replies.some(({ syncState }) => syncState === 'done')) return [];
    // The filter made a new list, so the sort leaves the photos alone. Without replies latest is
    // undefined, and the action asks for the proof instead of using the text chosen below.
    const [latest] = replies.sort((one, other) => other.createdAt - one.createdAt);
    const afterReply = latest?.syncState === 'dead_letter' ? 'Verifică dovada' : 'Vezi trimiterea';
    return {
      id: `proof:${messageId}`,
      kind: 'proof',
      title: body,
      detail: context?.title || copy('Birou'),
      when: 'Acum',
      action: latest ? afterReply : 'Trimite dovada',
      route: '/conversatie',
      params: { threadId, messageId },
    };
  });
}

function taskItems({ subjects, companyId, workerId }: WorkbenchInput, tomorrow: string): HomeWorkItem[] {
  // Gives 0 for 'in_progress', 1 for 'rework_requested' and 2 for every other status, so those
  // others are ordered among themselves by deadline alone.
  const rankOf = (status: string) => (UNDER_WAY.includes(status) ? UNDER_WAY.indexOf(status) : UNDER_WAY.length);
  // A task without a due date sorts after the dated ones of its rank, even when it has a planned
  // start.
  const deadlineOf = ({ payload }: FieldSubjectSnapshot) => finiteOrNull(payload.dueDate) ?? Number.MAX_SAFE_INTEGER;
  // The stored subjects may be of another owner, deleted or not tasks, so these go first. The sort
  // then works on the list made by the filters and the map, not on the caller's. Rank decides, and
  // the deadline only between equal ranks.
  return subjects
    .filter((task) => task.companyId === companyId && task.workerId === workerId)
    .filter(({ deletedAt, subject }) => deletedAt === null && subject.subjectType === 'task')
    .map((task) => ({ task, status: fieldSubjectStatus(task) }))
    .sort((one, other) => rankOf(one.status) - rankOf(other.status) || deadlineOf(one.task) - deadlineOf(other.task))
    .flatMap<HomeWorkItem>(({ task, status }) => {
      // The map doubles as the list of open statuses: one that is not in it, such as 'completed',
      // has no action and its task is dropped below.
      const action = TASK_ACTIONS.get(status);
      const isUnderWay = UNDER_WAY.includes(status);
      const dueDay = dueDayOf(task);
      // The keys are compared as text, which orders them by date. An empty key is smaller than any
      // day, so a task without a day stays; one due after tomorrow stays only if it is under way.
      if (!action || (dueDay > tomorrow && !isUnderWay)) return [];
      const { subjectId } = task.subject;
      // Overdue, due today and undated tasks all become 'De făcut'.
      const due = dueDay === tomorrow ? 'Mâine' : 'De făcut';
      return {
        id: `task:${subjectId}`,
        kind: 'task',
        title: fieldSubjectTitle(task),
        detail: trimmedOrNull(task.payload.projectName) ?? '',
        when: isUnderWay ? 'Acum' : due,
        action,
        route: '/teren-detaliu',
        params: { subjectType: 'task', subjectId },
        taskId: subjectId,
      };
    });
}

/** Empty for a task without a day. */
function dueDayOf({ payload }: FieldSubjectSnapshot): string {
  const plannedStart = finiteOrNull(payload.plannedStartDay);
  // The due date wins over the planned start. The start stands for a day, so half a day is added
  // before its date is taken: midnight on 11 June becomes noon on 11 June, and an hour's
  // difference in the clock cannot turn it into the 10th.
  return toRomaniaDateKey(finiteOrNull(payload.dueDate) ?? (plannedStart === null ? null : plannedStart + HALF_DAY_MS));
}

function shiftItems({ work, companyId, now }: WorkbenchInput, day: string, when: HomeWorkItem['when']): HomeWorkItem[] {
  if (!work?.ready) return [];
  // The start time is part of each id, because one project can have several shifts on the same
  // day, as 07:30 and 13:00.
  return listShiftsOfDate(work.schedule, day, now).flatMap<HomeWorkItem>((shift) => {
    const { projectId, siteName, startTime, endTime } = shift;
    // A project that names no company is accepted; one that names another company is not, and its
    // shift is dropped.
    const project = work.projects.find(
      (one) => one._id === projectId && (!one.companyId || one.companyId === companyId),
    );
    // The item leads to a project and shows a start, so a shift without either is of no use. The
    // end is tested against the shift's own day, which matters for shifts that run past midnight.
    if (!projectId || !project || !startTime || isShiftOver(shift, day, now)) return [];
    return {
      id: `shift:${day}:${projectId}:${startTime}`,
      kind: 'shift',
      title: project.name || siteName || '',
      detail: endTime ? `${startTime}–${endTime}` : startTime,
      when,
      action: 'Locație și traseu',
      route: '/(tabs)/projects',
      params: { projectId },
    };
  });
}
