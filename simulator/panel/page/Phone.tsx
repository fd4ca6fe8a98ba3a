/*
 * Draws the simulated phone: a status bar, the application in a frame and, above it, at most one
 * dialog of the system. Screen looks at the path in the frame to learn whether the application is
 * closed, and either loads the frame again or asks the phone to bring the application to the
 * front. The dialogs follow from the latest reading, and their buttons pass their calls to `act`.
 */
import type { ReactNode, RefObject } from 'react';
import { timeOf } from './format';
import { phone } from './links';
import { NETWORKS, networkOf } from './network';
import type { Act, PhoneReading } from './readings';

const CLOSED_PAGE = '/closed.html';

/** The browser's frame that stands for the phone's screen. */
export class Screen {
  constructor(private readonly frame: RefObject<HTMLIFrameElement | null>) {}

  /**
   * A frame that is not there yet counts as not closed. The path can be read only while the
   * frame's page has the same origin as the panel.
   */
  private get isClosed(): boolean {
    return this.frame.current?.contentWindow?.location.pathname === CLOSED_PAGE;
  }

  /** Starts the application, or brings it to the front. */
  async open(): Promise<void> {
    // Loading the start page again starts the application. The frame exists here, as isClosed is
    // true only with one.
    if (this.isClosed) this.frame.current!.src = '/';
    else await phone.application.setState('active');
  }

  async openLink(url: string): Promise<void> {
    // A process without a screen would take the link with it when the page replaces it.
    if (this.isClosed) await phone.application.kill();
    // The link is handed over before the screen opens. Ending the process has not changed the
    // frame, so a closed page is still closed here and open() loads it.
    await phone.application.openLink(url);
    await this.open();
  }
}

function Dialog({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="over" role="dialog" aria-label={title}>
      <div className="dialog">
        <p>{title}</p>
        <div>{children}</div>
      </div>
    </div>
  );
}

/**
 * Needs an entry for every question the phone can ask, or the dialog would have no title.
 */
const QUESTIONS: Record<string, string> = {
  locationForeground: 'Allow Orvanta to access this phone’s location while it is in use?',
  locationBackground: 'Allow Orvanta to access this phone’s location all the time?',
  activityRecognition: 'Allow Orvanta to access your physical activity?',
  notifications: 'Allow Orvanta to send you notifications?',
  camera: 'Allow Orvanta to take pictures?',
  microphone: 'Allow Orvanta to record audio?',
};

/** What becomes of the settings to which Orvanta has sent its worker, by how he answers questions. */
const VISITS = {
  granted: 'The worker switches on what it needs.',
  denied: 'The worker changes nothing.',
  ask: 'Change them on the page “The phone”, under “Permissions”, then go back.',
};

/** What Android itself puts in front of the application. */
function InFront({ reading, screen, act }: { reading: PhoneReading; screen: Screen; act: Act }) {
  // Only the first question is shown; the next one appears when a reading no longer starts with
  // this one. Questions go before the settings page, and that before the background.
  const question = reading.permissions.questions[0];
  if (question) {
    const decide = (decision: 'granted' | 'denied') => act(() => phone.permissions.answerQuestion(decision));
    return (
      <Dialog title={QUESTIONS[question]!}>
        <button type="button" onClick={() => decide('denied')}>
          Don’t allow
        </button>
        <button type="button" onClick={() => decide('granted')}>
          Allow
        </button>
      </Dialog>
    );
  }
  if (reading.settingsPage) {
    // "android.settings.LOCATION_SOURCE_SETTINGS" becomes "location source settings".
    const page = reading.settingsPage.action.replace('android.settings.', '').replaceAll('_', ' ').toLowerCase();
    return (
      <Dialog title={`The phone’s settings: ${page}. ${VISITS[reading.permissions.worker]}`}>
        <button type="button" onClick={() => act(() => phone.settings.leave())}>
          Back to Orvanta
        </button>
      </Dialog>
    );
  }
  // A process that has ended gets no dialog, for there is nothing to bring to the front.
  if (reading.isRunning && reading.appState !== 'active') {
    return (
      <Dialog title="Orvanta is in the background">
        <button type="button" onClick={() => act(() => screen.open())}>
          Bring it to the front
        </button>
      </Dialog>
    );
  }
  return null;
}

export function Phone(props: {
  reading: PhoneReading | null;
  frame: RefObject<HTMLIFrameElement | null>;
  screen: Screen;
  act: Act;
}) {
  const { reading, frame, screen, act } = props;
  // Until the first reading there are no notices and the bar stays empty, but the frame is drawn
  // already, so the application loads without waiting for the panel.
  const notices = reading?.notifications.shown.length ?? 0;
  return (
    <div className="phone">
      <div className="statusBar">
        <b>{reading && timeOf(reading.wallClock)}</b>
        <span>{notices > 0 && `${notices} ${notices === 1 ? 'notification' : 'notifications'}`}</span>
        <span>{reading && NETWORKS[networkOf(reading.network)]}</span>
      </div>
      <div className="screen">
        <iframe ref={frame} src="/" title="Orvanta" allow="clipboard-write" />
        {reading && <InFront reading={reading} screen={screen} act={act} />}
      </div>
    </div>
  );
}
