import { useState } from 'react';
import { listOf } from '../format';
import { backend } from '../links';
import { Card, Lines, Photos, Select, Switch, TextField } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

type Task = Awaited<ReturnType<typeof backend.listTasks>>[number];

const PRIORITIES = { urgent: 'Urgent', high: 'High', medium: 'Normal', low: 'Low' };
const TEXTS = {
  title: 'Title',
  steps: 'Steps: one; a required one!',
  hazards: 'Hazards: one; another',
  reason: 'Why it is blocked',
};

const isOpen = ({ status }: Task) => status !== 'completed' && status !== 'cancelled';

function factsOf({ checklist, report, reportedMinutes, blockReason, completionReviewNote, history }: Task): string {
  const ofDays = Object.values(reportedMinutes ?? {});
  const minutes = ofDays.reduce((sum, ofDay) => sum + ofDay, 0);
  return [
    checklist && `${checklist.items.filter(({ checked }) => checked).length} of ${checklist.items.length} steps`,
    blockReason && `blocked: ${blockReason}`,
    report?.note && `“${report.note}”`,
    ofDays.length > 0 && `${Math.floor(minutes / 60)} h ${minutes % 60} min`,
    report?.actualHours !== undefined && `${report.actualHours} h`,
    completionReviewNote && `the chief: “${completionReviewNote}”`,
    history.join(' → ').replaceAll('_', ' '),
  ]
    .filter(Boolean)
    .join(' · ');
}

export function TasksCard({ workerId, reading, backendReading, act }: CardProps) {
  const tasks = useReading(() => backend.listTasks({ workerId })).value ?? [];
  const shifts = useReading(() => backend.listShifts({ workerId })).value ?? [];
  const [texts, setTexts] = useState({ title: '', steps: '', hazards: '', reason: '' });
  const [site, setSite] = useState<string | null>(null);
  const [priority, setPriority] = useState<keyof typeof PRIORITIES>('medium');
  const [waitsFor, setWaitsFor] = useState('');
  const [requiresPhoto, setRequiresPhoto] = useState(false);
  const projectId = site ?? shifts[0]?.projectId ?? backendReading.projects[0]?._id ?? '';
  const steps = listOf(texts.steps);

  const input = (name: keyof typeof TEXTS) => (
    <TextField label={TEXTS[name]} value={texts[name]} onChange={(text) => setTexts({ ...texts, [name]: text })} />
  );
  const button = (label: string, press: () => Promise<unknown>) => (
    <button type="button" onClick={() => act(press)}>
      {label}
    </button>
  );
  const create = () =>
    backend.createTask({
      workerId,
      projectId,
      title: texts.title,
      steps,
      hazards: listOf(texts.hazards),
      priority,
      requiresPhoto,
      dueDate: reading.now,
      waitsForTaskId: waitsFor || undefined,
    });
  const buttonsOf = ({ _id: taskId, status }: Task) => (
    <>
      {button('Give it the steps above', () => backend.setTaskSteps({ taskId, steps }))}
      {status === 'blocked'
        ? button('Release', () => backend.releaseTask({ taskId }))
        : button('Block', () => backend.blockTask({ taskId, reason: texts.reason }))}
      {button('Cancel', () => backend.cancelTask({ taskId }))}
    </>
  );
  return (
    <Card title="Tasks" aside="The site chief reviews on his phone">
      {input('title')}
      {input('steps')}
      {input('hazards')}
      <Select
        label="Site"
        value={projectId}
        options={Object.fromEntries(backendReading.projects.map(({ _id, name }) => [_id, name]))}
        onChoose={setSite}
      />
      <Select<keyof typeof PRIORITIES> label="Priority" value={priority} options={PRIORITIES} onChoose={setPriority} />
      <Select
        label="Begins after"
        value={waitsFor}
        options={{ '': 'Nothing', ...Object.fromEntries(tasks.filter(isOpen).map(({ _id, title }) => [_id, title])) }}
        onChoose={setWaitsFor}
      />
      <Switch label="The report needs a photo" isOn={requiresPhoto} onChange={setRequiresPhoto} />
      <div className="buttons">{button('Give the task, due today', create)}</div>
      <Lines
        title="The worker’s tasks"
        none="The worker has no task."
        lines={tasks.map((task) => ({
          key: task._id,
          title: task.title,
          detail: (
            <>
              {factsOf(task)}
              <Photos addresses={task.photoUrls} />
            </>
          ),
          state: ((isOpen(task) && task.completionState) || task.status).replace('_', ' '),
          isGood: task.status === 'completed',
          buttons: isOpen(task) && buttonsOf(task),
        }))}
      />
      {input('reason')}
    </Card>
  );
}
