/*
 * Runs the kiosk's own hooks without a visible screen and lets a story type a worker's PIN into
 * them. KioskAt picks the site and, once the kiosk is ready, mounts TerminalOf, which hands out
 * its terminal after each render. The steps of a visit work on that latest terminal by polling, so
 * each one waits for the screen to catch up with the one before.
 */
import { useEffect } from 'react';
import { create } from 'react-test-renderer';
import { type KioskView, useKiosk } from '@/screens/kiosk/useKiosk';
import { useTerminal } from '@/screens/kiosk/useTerminal';
import { timers } from '@/utils/time';
import { phone } from '../../testing/phone';
import { startApplication } from './application';

export type Kiosk = Awaited<ReturnType<typeof startKiosk>>;

type Kept = { _id: string; name: string };
type Terminal = ReturnType<typeof useTerminal> & Pick<KioskView, 'workers'>;

/** What the kiosk tells whoever has typed his PIN. */
export type KiosksAnswer = 'came' | 'left' | 'refused';

const LOOK_AGAIN_MS = 500;
const MOST_LOOKS = 60;

/** The manager's phone at the gate of a site. Its screen sleeps until somebody steps up to it. */
export async function startKiosk(site: Kept) {
  const shown: { terminal?: Terminal } = {};
  const onShow = (terminal: Terminal) => {
    shown.terminal = terminal;
  };
  const application = await startApplication(() => {
    create(<KioskAt site={site} onShow={onShow} />);
    return shown;
  });

  // Looks up to 60 times, 500 ms apart, so it gives up with null after about 30 seconds. A falsy
  // find counts as not there yet.
  const read = async <Found,>(
    find: (terminal: Terminal) => Found | null | undefined | false,
  ): Promise<Found | null> => {
    for (let looks = 0; looks < MOST_LOOKS; looks += 1) {
      const found = shown.terminal && find(shown.terminal);
      if (found) return found;
      await new Promise<void>((resolve) => void timers.setTimeout(resolve, LOOK_AGAIN_MS));
    }
    return null;
  };

  return {
    ...application,
    phone,
    /** Asked whether he is leaving already, or is back already, he says what he has come for. */
    async type(workerId: string, pin: string, isLeaving: boolean): Promise<KiosksAnswer> {
      // The look that switches to PIN mode finds nobody; the worker is sought on a later look,
      // once the mode has changed.
      const worker = await read(({ mode, switchMode, workers }) => {
        if (mode !== 'pin') switchMode('pin');
        return mode === 'pin' && workers.find(({ id }) => id === workerId);
      });
      if (!worker) {
        console.log('The kiosk does not know him', shown.terminal?.workers);
        return 'refused';
      }
      shown.terminal!.choose(worker);
      const pad = await read((terminal) => terminal.worker && terminal);
      for (const digit of pin) pad?.pressKey(digit as '1');
      let answer = await read(({ result }) => result);
      if (answer?.question) {
        // Somebody leaving who is asked whether he is back already denies it, and the answer is
        // 'left' without waiting for another result.
        if (isLeaving !== (answer.question.asks === 'isLeaving')) {
          shown.terminal!.deny();
          return isLeaving ? 'left' : 'came';
        }
        const asked = answer;
        shown.terminal!.confirm(worker);
        // The question itself is still the result just after confirming, so only a different
        // object counts as the answer.
        answer = await read(({ result }) => result !== asked && result);
      }
      if (!answer?.success) {
        console.log(`The kiosk says: ${answer?.error}`);
        return 'refused';
      }
      return answer.isCheckOut ? 'left' : 'came';
    },
  };
}

function KioskAt({ site, onShow }: { site: Kept; onShow: (terminal: Terminal) => void }) {
  const { state, view, refresh, chooseProject } = useKiosk();
  // Without a dependency list this runs after every render, so the site is chosen whenever the
  // state is seen to be 'empty'.
  useEffect(() => {
    if (state === 'empty') void chooseProject(site);
  });
  return state === 'ready' ? <TerminalOf view={view} refresh={refresh} onShow={onShow} /> : null;
}

function TerminalOf({
  view,
  refresh,
  onShow,
}: {
  view: KioskView;
  refresh: () => void;
  onShow: (is: Terminal) => void;
}) {
  const terminal = useTerminal(view, refresh);
  useEffect(() => {
    onShow({ ...terminal, workers: view.workers });
  });
  return null;
}
