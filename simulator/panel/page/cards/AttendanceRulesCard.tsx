/*
 * Shows one worker's attendance settings and published shifts, and lets the office change both.
 * The worker and the sites come from `backendReading`, while the shifts are read separately
 * through `useReading`. Changes to the rules go out one field at a time, and every write is
 * wrapped in `act`. Publishing joins two sources: site and days live in component state, the two
 * times are read from the form when it is submitted.
 */
import { useState } from 'react';
import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import type { AttendanceMode } from '../../../backend/schema';
import { backend } from '../links';
import { Card, Lines, Select, Switch } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

/**
 * The `Record` type makes the compiler demand a label for each `AttendanceMode`, so a mode added
 * to the schema has to be named here too.
 */
const MODES: Record<AttendanceMode, string> = {
  full_auto: 'Automatic',
  scheduled_auto: 'Automatic, by the schedule',
  semi_auto: 'Semi-automatic',
  manual: 'By hand',
  supervisor_approval: 'By hand, with approval',
};
/**
 * The position is the weekday number, with Sunday as 0. The numbers that `publish` sends follow
 * the same count, so the order must not change.
 */
const WEEKDAYS = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];
const DAYS = { all: 'Every day', workdays: 'Monday to Friday' };

export function AttendanceRulesCard({ workerId, reading, backendReading, act }: CardProps) {
  const { workers, projects } = backendReading;
  const worker = workers.find(({ _id }) => _id === workerId);
  // Until the reading arrives the list is empty, which shows the same text as a worker without
  // shifts.
  const shifts = useReading(() => backend.listShifts({ workerId })).value ?? [];
  const [chosenSite, setSite] = useState<string | null>(null);
  const [days, setDays] = useState<keyof typeof DAYS>('all');
  // Worked out on each render instead of being stored, so the first project serves as the default
  // even when projects arrive after the first render. Once a site is chosen it takes precedence;
  // with no projects the id is an empty string.
  const projectId = chosenSite ?? projects[0]?._id ?? '';
  const publish = (form: FormData) => {
    const field = (name: string) => String(form.get(name));
    // With Sunday as 0, Monday to Friday is 1 to 5, so 'workdays' leaves out both 0 and 6.
    const weekdays = days === 'all' ? [0, 1, 2, 3, 4, 5, 6] : [1, 2, 3, 4, 5];
    const times = { startTime: field('startTime'), endTime: field('endTime') };
    act(() => backend.publishShift({ workerId, projectId, weekdays, ...times }));
  };
  // The day is taken from the reading's clock and not from the browser's, so "today" and
  // "tomorrow" on the buttons follow the time of the simulation.
  const today = toRomaniaDateKey(reading.now);
  const cancelButton = (shiftId: string, label: string, dayKey: string) => (
    <button type="button" onClick={() => act(() => backend.cancelShift({ shiftId, dayKey }))}>
      {label}
    </button>
  );
  // Missing rules have different defaults: `canSelfClock` counts as on unless it is exactly false,
  // `requirePhoto` as off unless it is exactly true. A shift with no weekdays is still listed, as
  // 'only assigned', and its last button then speaks of the site instead of the hours.
  return (
    <Card title="Attendance rules" aside={worker?.name}>
      <Select
        label="Mode"
        value={worker?.attendanceMode ?? null}
        options={MODES}
        onChoose={(attendanceMode) => act(() => backend.setAttendanceRules({ workerId, attendanceMode }))}
      />
      <Switch
        label="May check in on the own phone"
        isOn={worker?.attendanceRules?.canSelfClock !== false}
        onChange={(canSelfClock) => act(() => backend.setAttendanceRules({ workerId, canSelfClock }))}
      />
      <Switch
        label="A check-in by hand needs a photo"
        isOn={worker?.attendanceRules?.requirePhoto === true}
        onChange={(requirePhoto) => act(() => backend.setAttendanceRules({ workerId, requirePhoto }))}
      />
      <Lines
        title="Schedule"
        none="Nothing is published."
        lines={shifts.map(({ _id, projectId, weekdays, startTime, endTime }) => ({
          key: _id,
          title: projects.find((project) => project._id === projectId)?.name ?? projectId,
          detail: `${startTime} to ${endTime}, ${weekdays.map((day) => WEEKDAYS[day]).join(' ') || 'no day'}`,
          state: weekdays.length > 0 ? 'published' : 'only assigned',
          isGood: weekdays.length > 0,
          buttons: (
            <>
              {cancelButton(_id, "Cancel today's", today)}
              {cancelButton(_id, "Cancel tomorrow's", addDaysToKey(today, 1))}
              <button type="button" onClick={() => act(() => backend.withdrawShift({ shiftId: _id }))}>
                {weekdays.length > 0 ? 'Withdraw the hours' : 'Take off the site'}
              </button>
            </>
          ),
        }))}
      />
      <Select
        label="Site"
        value={projectId}
        options={Object.fromEntries(projects.map(({ _id, name }) => [_id, name]))}
        onChoose={setSite}
      />
      <Select label="Days" value={days} options={DAYS} onChoose={(chosen) => setDays(chosen)} />
      <form className="fields" action={publish}>
        <label>
          From
          <input name="startTime" required defaultValue="08:00" />
        </label>
        <label>
          Until
          <input name="endTime" required defaultValue="17:00" />
        </label>
        <button type="submit">Publish</button>
      </form>
    </Card>
  );
}
