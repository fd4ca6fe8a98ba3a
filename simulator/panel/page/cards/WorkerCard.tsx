import { backend } from '../links';
import type { Screen } from '../Phone';
import { Card, Choice } from '../pieces';
import type { Act, BackendReading } from '../readings';

const LINKS = {
  fresh: 'Open a sign-in link',
  used: 'A used link',
  expired: 'An expired link',
} as const;

const ROLES = { muncitor: 'worker', sef_santier: 'site chief', manager: 'manager' };

async function createLink(workerId: string, kind: keyof typeof LINKS): Promise<string> {
  const token = await backend.createSignInLink({ workerId, ...(kind === 'expired' && { livesMs: -1 }) });
  if (kind === 'used') {
    await fetch('/auth/worker/login', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ token }),
    });
  }
  return `kestrane://login?token=${token}`;
}

export function WorkerCard(props: {
  backendReading: BackendReading;
  workerId: string;
  screen: Screen;
  onChoose(workerId: string): void;
  act: Act;
}) {
  const { backendReading, workerId, screen, onChoose, act } = props;
  const names = Object.fromEntries(backendReading.workers.map(({ _id, name }) => [_id, name]));
  const worker = backendReading.workers.find(({ _id }) => _id === workerId);
  return (
    <Card title="Worker" aside={worker && `${ROLES[worker.role]}, ${worker.attendanceMode.replace('_', ' ')}`}>
      <Choice label="Worker" value={workerId} options={names} onChoose={onChoose} />
      <div className="buttons">
        {(Object.keys(LINKS) as (keyof typeof LINKS)[]).map((kind) => (
          <button
            type="button"
            key={kind}
            className={kind === 'fresh' ? 'primary' : undefined}
            onClick={() => act(async () => screen.openLink(await createLink(workerId, kind)))}
          >
            {LINKS[kind]}
          </button>
        ))}
      </div>
    </Card>
  );
}
