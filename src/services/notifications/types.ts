/** What opening a notification confirms, and to whom: the server, or the office's own messages. */
export type NotificationReceiptTarget =
  | { kind: 'worker_announcement'; messageId: string; commandId?: string }
  | { kind: 'mobile_agent_message'; messageId: string; commandId: string; threadId?: string };

/** The screens that a notification opens. */
const FEED_ROUTES = [
  '/',
  '/(tabs)/projects',
  '/concedii',
  '/contestatii',
  '/conversatie',
  '/documente-teren',
  '/materiale',
  '/ore',
  '/siguranta',
  '/teren-detaliu',
] as const;

export type FeedRoute = (typeof FEED_ROUTES)[number];

/** A push comes from outside: it may name a sign-in link, or an address that the router opens in a browser. */
export const isFeedRoute = (route: unknown): route is FeedRoute => FEED_ROUTES.some((known) => known === route);

/** An item of the worker's feed, as it is stored. */
export interface WorkerNotification {
  /** Unique within the feed of one owner. */
  id: string;
  type: string;
  title: string;
  body?: string;
  /** The screen that it opens. */
  route?: FeedRoute;
  params?: Record<string, string>;
  accent: 'green' | 'amber' | 'blue' | 'indigo' | 'neutral';
  receiptTarget?: NotificationReceiptTarget;
  /** When it came into the feed. */
  createdAt: number;
  read: boolean;
  /** The office has heard that it was read. */
  isReadTold?: boolean;
}

/** An item on its way into the feed. */
export type NewNotification = Omit<WorkerNotification, 'createdAt' | 'read' | 'isReadTold'>;

/**
 * Of a new task the phone hears by the office's command, with its words, and by the worker's list of tasks, which has
 * none: the list's own item is no news beside one of the office's.
 */
export function givesWay(item: Pick<NewNotification, 'id' | 'params'>, other: NewNotification): boolean {
  const isOfList = ({ id }: { id: string }) => id.startsWith('task:');
  const { subjectId } = item.params ?? {};
  return isOfList(item) && !isOfList(other) && !!subjectId && subjectId === other.params?.subjectId;
}
