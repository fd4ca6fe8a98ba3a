import { type ComponentType, useCallback, useMemo, useRef, useState } from 'react';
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
import { CardList, Choice, Select } from './pieces';
import { type Act, type CardProps, readBackend, readPhone } from './readings';
import { readAgain, useReading } from './useReading';

const FIRST_WORKER = 'worker_ion_popescu';

const PAGES = { day: 'The day', office: 'The office', phone: 'The phone' } as const;

function DayPage({ onChoose, ...props }: CardProps & { onChoose(workerId: string): void }) {
  return (
    <>
      <div className="controls columns">
        <div>
          <WorkerCard {...props} onChoose={onChoose} />
          <PlaceCard {...props} />
        </div>
        <div>
          <TimeCard {...props} />
          <PhoneCard {...props} />
          <NotificationsCard {...props} />
        </div>
      </div>
      <Road {...props} />
    </>
  );
}

function Cards({ cards, ...props }: CardProps & { cards: Record<string, ComponentType<CardProps>> }) {
  const [titles, setTitles] = useState<readonly string[]>([]);
  const list = useCallback((title: string) => {
    setTitles((others) => [...others, title].sort());
    return () => setTitles((all) => all.filter((one) => one !== title));
  }, []);
  return (
    <CardList value={list}>
      <p className="contents">
        {titles.map((title) => (
          <a key={title} href={`#${encodeURIComponent(title)}`}>
            {title}
          </a>
        ))}
      </p>
      <div className="controls">
        {Object.keys(cards)
          .sort()
          .map((name) => {
            const Card = cards[name]!;
            return <Card key={`${name} ${props.workerId}`} {...props} />;
          })}
      </div>
    </CardList>
  );
}

function Panel() {
  const [page, setPage] = useState<keyof typeof PAGES>('day');
  const [chosenWorkerId, setWorkerId] = useState<string | null>(null);
  const [failure, setFailure] = useState('');
  const frame = useRef<HTMLIFrameElement>(null);
  const screen = useMemo(() => new Screen(frame), []);
  const ofPhone = useReading(readPhone);
  /** Whose phone it is. It stays his when it is replaced by one that knows nobody yet. */
  const owner = useRef(FIRST_WORKER);
  owner.current = ofPhone.value?.projection?.workerId ?? owner.current;
  const workerId = chosenWorkerId ?? owner.current;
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
          {problem && <p role="alert">{problem}</p>}
        </nav>
        {props && page === 'day' && <DayPage {...props} onChoose={setWorkerId} />}
        {props && page === 'office' && <Cards {...props} cards={officeCards} />}
        {props && page === 'phone' && <Cards {...props} cards={phoneCards} />}
      </main>
    </>
  );
}

createRoot(document.getElementById('panel')!).render(<Panel />);
