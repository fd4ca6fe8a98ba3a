import { useState } from 'react';
import { dayOf } from '../format';
import { backend } from '../links';
import { Card, Lines, Photos, Select, Switch } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

/** In the line's unit, as the site chief typed it. */
const amountOf = (milli: number, { unit, unitMultiplier } = { unit: '', unitMultiplier: 1 }) =>
  `${(milli * unitMultiplier) / 1000} ${unit}`.trim();

export function SiteRecordsCard({ workerId, backendReading: { projects, workers }, screen, act }: CardProps) {
  const [site, setSite] = useState<string | null>(null);
  const [lineCode, setLineCode] = useState<string | null>(null);
  const projectId = site ?? projects[0]?._id ?? '';
  const logs = useReading(() => backend.listDailyLogs({ workerId })).value ?? [];
  const quantities = useReading(() => backend.listSiteQuantities({ projectId })).value ?? [];
  const estimates = useReading(() => backend.listEstimates({ projectId })).value ?? [];
  const lines = estimates[0]?.lines ?? [];
  const chosen = lines.find((line) => line.lineCode === lineCode) ?? lines[0];
  const nameOf = (id: string) => workers.find(({ _id }) => _id === id)?.name;
  return (
    <Card title="Site journal and quantities" aside={estimates[0] ? `${lines.length} lines` : 'No estimate'}>
      <div className="buttons">
        <button type="button" onClick={() => act(() => screen.openLink('kestrane://daily-log'))}>
          Open the journal on the phone
        </button>
      </div>
      <Lines
        title="The worker’s journal"
        none="The worker has written nothing."
        lines={logs.map(({ _id, date, projectId: at, workDescription, issues }) => ({
          key: _id,
          title: dayOf(Number(date)),
          detail: [workDescription, issues && `problem: “${issues}”`].filter(Boolean).join(' · '),
          state: projects.find((project) => project._id === at)?.name ?? '',
          isGood: !issues,
        }))}
      />
      <Select
        label="Site"
        value={projectId}
        options={Object.fromEntries(projects.map(({ _id, name }) => [_id, name]))}
        onChoose={setSite}
      />
      {chosen && (
        <>
          <Switch
            label="A second estimate is in force by mistake"
            isOn={estimates[1]?.isInForce ?? false}
            onChange={(isInForce) => act(() => backend.setSecondEstimate({ projectId, isInForce }))}
          />
          <Select
            label="Line"
            value={chosen.lineCode}
            options={Object.fromEntries(lines.map((line) => [line.lineCode, `${line.lineCode} ${line.description}`]))}
            onChoose={setLineCode}
          />
          <div className="buttons">
            <button
              type="button"
              onClick={() => act(() => backend.removeEstimateLine({ projectId, lineCode: chosen.lineCode }))}
            >
              Take it out of the estimate
            </button>
          </div>
        </>
      )}
      <Lines
        title="Quantities of the site"
        none="Nothing was recorded there."
        lines={quantities.map((entry) => {
          const line = lines.find((one) => one.lineCode === entry.lineCode);
          return {
            key: entry._id,
            title: `${entry.lineCode} ${line?.description ?? ''}`,
            detail: (
              <>
                {[entry.dayKey, nameOf(entry.workerId), entry.note].filter(Boolean).join(' · ')}
                <Photos addresses={entry.photoUrls} />
              </>
            ),
            state: amountOf(entry.quantityDeltaMilli, line),
            isGood: entry.quantityDeltaMilli > 0,
          };
        })}
      />
    </Card>
  );
}
