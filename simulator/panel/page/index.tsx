import { useMemo, useRef, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { NotificationsCard } from './NotificationsCard';
import { Phone, Screen } from './Phone';
import { PermissionsCard, PhoneCard } from './PhoneCard';
import { PlaceCard } from './PlaceCard';
import { Road } from './Road';
import { type Act, readBackend, readPhone } from './readings';
import { TimeCard } from './TimeCard';
import { useReading } from './useReading';
import { WorkerCard } from './WorkerCard';

const FIRST_WORKER = 'worker_ion_popescu';

function Panel() {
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
    ofPhone.again();
    ofBackend.again();
  };

  const reading = ofPhone.value;
  const backendReading = ofBackend.value;
  const problem = failure || ofPhone.error || ofBackend.error;
  return (
    <>
      <Phone reading={reading} frame={frame} screen={screen} act={act} />
      <main>
        {problem && <p role="alert">{problem}</p>}
        {reading && backendReading && (
          <>
            <div className="controls">
              <WorkerCard {...{ backendReading, workerId, screen, act }} onChoose={setWorkerId} />
              <PlaceCard {...{ reading, backendReading, act }} />
              <TimeCard {...{ reading, backendReading, act }} />
              <PhoneCard {...{ reading, screen, act }} />
              <PermissionsCard {...{ reading, act }} />
              <NotificationsCard {...{ reading, screen, act }} />
            </div>
            <Road reading={reading} backendReading={backendReading} />
          </>
        )}
      </main>
    </>
  );
}

createRoot(document.getElementById('panel')!).render(<Panel />);
