import { type ComponentType, useMemo, useRef, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { NotificationsCard } from './cards/NotificationsCard';
import * as officeCards from './cards/office';
import { PhoneCard } from './cards/PhoneCard';
import { PlaceCard } from './cards/PlaceCard';
import * as phoneCards from './cards/phone';
import { Road } from './cards/Road';
import { TimeCard } from './cards/TimeCard';
import { WorkerCard } from './cards/WorkerCard';
import { Phone, Screen } from './Phone';
import { Choice, Select } from './pieces';
import { type Act, type CardProps, readBackend, readPhone } from './readings';
import { readAgain, useReading } from './useReading';

const FIRST_WORKER = 'worker_ion_popescu';

const PAGES = { day: 'The day', office: 'The office', phone: 'The phone' } as const;

function DayPage({ onChoose, ...props }: CardProps & { onChoose(workerId: string): void }) {
  return (
    <>
      <div className="controls">
        <WorkerCard {...props} onChoose={onChoose} />
        <PlaceCard {...props} />
        <TimeCard {...props} />
        <PhoneCard {...props} />
        <NotificationsCard {...props} />
      </div>
      <Road {...props} />
    </>
  );
}

function Cards({ cards, ...props }: CardProps & { cards: Record<string, ComponentType<CardProps>> }) {
  return (
    <div className="controls">
      {Object.keys(cards)
        .sort()
        .map((name) => {
          const Card = cards[name]!;
          return <Card key={`${name} ${props.workerId}`} {...props} />;
        })}
    </div>
  );
}

function Panel() {
  const [page, setPage] = useState<keyof typeof PAGES>('day');
  const [workerId, setWorkerId] = useState(FIRST_WORKER);
  const [failure, setFailure] = useState('');
  const frame = useRef<HTMLIFrameElement>(null);
  const screen = useMemo(() => new Screen(frame), []);
  const ofPhone = useReading(readPhone);
  const ofBackend = useReading(() => readBackend(workerId));
  const act: Act = async (work) => {
    setFailure('');
    try {
      await work();
    } catch (error) {
      setFailure(error instanceof Error ? error.message : String(error));
    }
    readAgain();
  };

  const reading = ofPhone.value;
  const backendReading = ofBackend.value;
  const problem = failure || ofPhone.error || ofBackend.error;
  const props = reading && backendReading && { workerId, reading, backendReading, screen, act };
  const names = Object.fromEntries(backendReading?.workers.map(({ _id, name }) => [_id, name]) ?? []);
  return (
    <>
      <Phone reading={reading} frame={frame} screen={screen} act={act} />
      <main>
        <nav>
          <Choice<keyof typeof PAGES> label="Page" value={page} options={PAGES} onChoose={setPage} />
          {page === 'office' && <Select label="Worker" value={workerId} options={names} onChoose={setWorkerId} />}
        </nav>
        {problem && <p role="alert">{problem}</p>}
        {props && page === 'day' && <DayPage {...props} onChoose={setWorkerId} />}
        {props && page === 'office' && <Cards {...props} cards={officeCards} />}
        {props && page === 'phone' && <Cards {...props} cards={phoneCards} />}
      </main>
    </>
  );
}

createRoot(document.getElementById('panel')!).render(<Panel />);
