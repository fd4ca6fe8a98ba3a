import type { Keep } from './parts';

/**
 * The activity behind the application's screen. Android's record of it outlives the process: it is brought back with
 * the link that first opened it, and only then given a new one.
 */
export function createMainActivity(keep: Keep) {
  const record = keep<{ firstLink: string | null } | null>('mainActivity', null);
  let newLink: string | null = null;
  let link: string | null = null;

  // What the application's own activity does about it, by app.config.js.
  const onCreate = (given: string | null, isBroughtBack: boolean) => {
    link = isBroughtBack ? null : given;
  };
  const onNewIntent = (given: string) => {
    link = given;
  };

  return {
    /** The link that JavaScript is told when it asks what has opened it. */
    get link() {
      return link;
    },
    onNewIntent,
    /** Opens the link in a process that is still to start. */
    openWith(url: string) {
      newLink = url;
    },
    start() {
      if (record.value) {
        onCreate(record.value.firstLink, true);
        if (newLink) onNewIntent(newLink);
      } else {
        record.set({ firstLink: newLink });
        onCreate(newLink, false);
      }
      newLink = null;
    },
  };
}
