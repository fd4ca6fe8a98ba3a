/*
 * Shows the phone's notification tray and lets the panel tap, answer or dismiss what is in it. The
 * data arrives with the phone reading, so nothing is fetched here. The tray is drawn in reverse
 * order on a copy, leaving the reading untouched, and the action buttons are found through the
 * category of each notification.
 */
import { dayOf, timeOf } from '../format';
import { phone } from '../links';
import type { Screen } from '../Phone';
import { Card, Empty } from '../pieces';
import type { Act, PhoneReading } from '../readings';

export function NotificationsCard({ reading, screen, act }: { reading: PhoneReading; screen: Screen; act: Act }) {
  const { shown, scheduled, categories } = reading.notifications;
  // With nothing scheduled this is Infinity, which is no valid time. The heading uses it only when
  // the list has entries.
  const next = Math.min(...scheduled.map(({ dueAt }) => dueAt));
  // Without a button identifier the tap is on the notification itself, otherwise on one of its
  // actions.
  const tap = (identifier: string, button?: string) =>
    act(async () => {
      // The tap is awaited before the screen opens, so the phone has registered it by then. If it
      // fails, the screen is not opened.
      await phone.notifications.tap(identifier, button);
      await screen.open();
    });
  return (
    <Card
      title="Notifications"
      aside={scheduled.length > 0 && `${scheduled.length} scheduled, next ${dayOf(next)} ${timeOf(next)}`}
    >
      {shown.length === 0 && <Empty>The tray is empty.</Empty>}
      {shown.toReversed().map(({ identifier, content, deliveredAt }) => (
        <article className="notice" key={identifier}>
          <button type="button" className="notice-text" onClick={() => tap(identifier)}>
            <b>{content.title}</b> <time>{deliveredAt && timeOf(deliveredAt)}</time>
            <span>{content.body}</span>
          </button>
          <div className="buttons">
            {(categories[content.categoryIdentifier ?? ''] ?? []).map((button) => (
              <button type="button" key={button.identifier} onClick={() => tap(identifier, button.identifier)}>
                {button.title}
              </button>
            ))}
            <button type="button" onClick={() => act(() => phone.notifications.dismiss(identifier))}>
              Dismiss
            </button>
          </div>
        </article>
      ))}
    </Card>
  );
}
