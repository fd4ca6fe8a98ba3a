/*
 * Opens deep links in the simulated phone, either typed by hand or picked from a fixed set of
 * manager screens. Both ways end in screen.openLink, run through act.
 */
import { useState } from 'react';
import { Card } from '../pieces';
import type { CardProps } from '../readings';

/** What no button in the application leads to. */
const FOR_MANAGERS = {
  Diagnostics: 'debug',
  'Automation status': 'automation/status',
  'Play a test scenario': 'qa?qa_scenario=attendance_support_surface&surface=scope_missing_geometry&qa_release=1',
};

export function LinksCard({ screen, act }: CardProps) {
  // The scheme is filled in beforehand, so only the path has to be typed. The manager buttons add
  // the same prefix to their paths themselves.
  const [link, setLink] = useState('kestrane://');
  return (
    <Card title="Links">
      <form
        className="entry"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page, losing the
          // state of the panel.
          event.preventDefault();
          act(() => screen.openLink(link));
        }}
      >
        <input aria-label="Link" value={link} onChange={({ target }) => setLink(target.value)} />
        <button type="submit">Open the link</button>
      </form>
      <h3>For a manager who is signed in</h3>
      <div className="buttons">
        {Object.entries(FOR_MANAGERS).map(([label, path]) => (
          <button type="button" key={label} onClick={() => act(() => screen.openLink(`kestrane://${path}`))}>
            {label}
          </button>
        ))}
      </div>
    </Card>
  );
}
