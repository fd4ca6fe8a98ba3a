/*
 * Takes the place of React Native's Fabric renderer: React builds a tree of plain objects through
 * uiManager, and screen reads and touches that tree. A commit replaces the roots as a whole, then
 * tells new views their size. Touches find a view among the visible ones and send an event to the
 * handler that React registered, so nothing reacts before registerEventHandler has been called.
 * Since there is no layout, visibility is judged from props and from the order of the children.
 */
import { nothing, type Process } from './parts';

interface View {
  tag: number;
  name: string;
  props: Record<string, unknown>;
  /** By which React finds the component that drew it. */
  instance: unknown;
  children: View[];
}
type Changes = Record<string, unknown>;
type SendEvent = (instance: unknown, event: string, payload: unknown) => void;
type TellLayout = (...numbers: number[]) => void;

export const SURFACE = 11;
export const FRAME = { x: 0, y: 0, width: 360, height: 640 };
export const INSETS = { top: 24, left: 0, right: 0, bottom: 0 };
/** A tab that is not chosen lies that far below. */
const FAR_AWAY = 10_000;

/** Nothing is laid out: each view is as large as the screen. */
const box = [FRAME.x, FRAME.y, FRAME.width, FRAME.height] as const;
/**
 * Used to leave out texts without a letter or digit, such as a lone "·" or an icon's glyph from
 * the private use area; "5 km" stays.
 */
const hasLetters = (text: string) => /[\p{L}\p{N}]/u.test(text);

/** The tree of views that React makes, as a worker sees and touches it. */
export function createRenderer({ enter, timers, clock }: Process) {
  // Tags of views that have been committed once. A clone keeps its tag, so a new version of a view
  // is not told its size again.
  const measured = new Set<number>();
  let roots: View[] = [];
  let sendEvent: SendEvent = nothing;

  // React treats committed views as immutable, so a change makes a new object. New props are laid
  // over the old ones: a prop that is not mentioned keeps its value.
  const clone = (view: View, changes: Changes, children: View[]): View => ({
    ...view,
    props: { ...view.props, ...changes },
    children,
  });
  const measure = (view: View): void => {
    // Sent by a timer, after the commit that is under way. The handler is looked up when the timer
    // fires.
    const tell = (event: string, payload: unknown) => timers.setTimeout(() => sendEvent(view.instance, event, payload));
    if (!measured.has(view.tag)) {
      measured.add(view.tag);
      if (view.name === 'RNCSafeAreaProvider') tell('topInsetsChange', { insets: INSETS, frame: FRAME });
      if (view.props.onLayout) tell('topLayout', { layout: FRAME });
    }
    view.children.forEach(measure);
  };

  const uiManager = {
    createNode: (tag: number, name: string, _surface: number, props: Changes | null, instance: unknown): View => ({
      tag,
      name,
      props: { ...props },
      instance,
      children: [],
    }),
    cloneNode: (view: View) => clone(view, {}, view.children),
    cloneNodeWithNewChildren: (view: View, children: View[] = []) => clone(view, {}, children),
    cloneNodeWithNewProps: (view: View, changes: Changes) => clone(view, changes, view.children),
    // The arguments are told apart by kind and not by position: the array holds the children, the
    // other object the props.
    cloneNodeWithNewChildrenAndProps: (view: View, ...given: (Changes | View[])[]) =>
      clone(view, given.find((one) => !Array.isArray(one)) as Changes, given.find(Array.isArray) ?? []),
    createChildSet: (): View[] => [],
    appendChild(parent: View, child: View) {
      parent.children.push(child);
      return parent;
    },
    appendChildToSet: (set: View[], child: View) => void set.push(child),
    // The set holds the complete new tree, not a difference, and takes the place of the old one.
    completeRoot(_surface: number, set: View[]) {
      roots = set;
      roots.forEach(measure);
    },
    registerEventHandler(handler: SendEvent) {
      sendEvent = enter(handler);
    },
    unstable_DefaultEventPriority: 16,
    unstable_DiscreteEventPriority: 2,
    unstable_ContinuousEventPriority: 8,
    unstable_IdleEventPriority: 268435456,
    unstable_getCurrentEventPriority: () => 16,
    getRelativeLayoutMetrics: () => box,
    // Position in the parent, size, then position on the page: 0, 0, 360, 640, 0, 0.
    measure: (_view: View, tell: TellLayout) => tell(...box, 0, 0),
    measureInWindow: (_view: View, tell: TellLayout) => tell(...box),
    measureLayout: (_view: View, _other: View, _fail: unknown, tell: TellLayout) => tell(...box),
    findNodeAtPoint: (_view: View, _x: number, _y: number, tell: (found: null) => void) => tell(null),
    compareDocumentPosition: () => 0,
    dispatchCommand: nothing,
    setNativeProps: nothing,
    setIsJSResponder: nothing,
    sendAccessibilityEvent: nothing,
    configureNextLayoutAnimation: nothing,
  };

  /** What lies on top: of screens that cover each other the last one. */
  const visible = function* (views: View[]): Generator<View> {
    for (const view of views) {
      const { display, top } = view.props;
      // Skips the view with everything inside it. A missing or non-numeric top becomes NaN, which
      // is not at least 10,000, so such a view counts as visible.
      if (display === 'none' || Number(top) >= FAR_AWAY) continue;
      yield view;
      // Parents come before their children and earlier siblings before later ones; find depends on
      // this order when it takes the last match.
      yield* visible(view.name === 'RNSScreenStack' ? view.children.slice(-1) : view.children);
    }
  };
  const textOf = ({ name, props, children }: View): string =>
    name === 'RCTRawText' ? String(props.text ?? '') : children.map(textOf).join('');
  /** By its test id, or by all that it says. Of several the one on top. */
  const find = (what: string): View => {
    // Text is compared as a whole, with nested pieces joined: "Hello " and "Ana" are found as
    // "Hello Ana", not as "Ana" unless that piece is an RCTText of its own.
    const isIt = (view: View) => view.props.testID === what || (view.name === 'RCTText' && textOf(view) === what);
    const found = Array.from(visible(roots)).filter(isIt).at(-1);
    if (!found) throw new Error(`Nothing on the screen is called "${what}"`);
    return found;
  };
  const touchOf = ({ tag }: View) => {
    const touch = {
      identifier: 0,
      target: tag,
      targetSurface: SURFACE,
      pageX: 1,
      // Each view has a place of its own, as on a screen.
      pageY: tag * 100,
      locationX: 1,
      locationY: 1,
      force: 1,
      timestamp: clock.monotonic(),
    };
    return { ...touch, changedTouches: [touch] };
  };

  /** The finger goes down on a view, or leaves it. */
  const press = (what: string) => {
    const view = find(what);
    const touch = touchOf(view);
    sendEvent(view.instance, 'topTouchStart', { ...touch, touches: touch.changedTouches });
  };
  const release = (what: string) => {
    const view = find(what);
    // No finger is left on the screen, so touches is empty, while changedTouches still names the
    // one that was lifted.
    sendEvent(view.instance, 'topTouchEnd', { ...touchOf(view), touches: [] });
  };

  return {
    uiManager,
    screen: {
      press,
      release,
      // Works on the raw pieces, so a sentence made of several pieces gives several entries. Runs
      // of white space become one space.
      texts: (): string[] =>
        Array.from(visible(roots))
          .flatMap(({ name, props }) => (name === 'RCTRawText' ? String(props.text ?? '') : []))
          .filter(hasLetters)
          .map((text) => text.trim().replace(/\s+/g, ' ')),
      has: (testId: string) => Array.from(visible(roots)).some(({ props }) => props.testID === testId),
      touch(what: string) {
        // The view is looked up again for the release, because the press may have made React
        // commit a new tree.
        press(what);
        release(what);
      },
    },
  };
}
