import { trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';

export interface RouteVisibilitySnapshot {
  /** Without secrets: whoever writes it takes them out. */
  routeId: string | null;
  screenId: string | null;
  topModalId: string | null;
  topDialogId: string | null;
  bannerId: string | null;
  /** Of the last change of the route, or of the last write of a slot. */
  timestamp: number;
}

export type SurfaceKind = 'banner' | 'modal' | 'dialog';

interface SurfaceSlot {
  id: string | null;
  priority: number;
  /** Of two claims of one priority, the later lies on top. */
  order: number;
}

const TOP_FIELDS = { banner: 'bannerId', modal: 'topModalId', dialog: 'topDialogId' } as const;

/** What the worker sees at this moment: the screen, and what lies on top of it. */
export class RouteVisibilityService {
  private readonly slots: Record<SurfaceKind, Map<string, SurfaceSlot>> = {
    banner: new Map(),
    modal: new Map(),
    dialog: new Map(),
  };
  /** Told of each other route and of each other surface on top. */
  onChange: ((snapshot: RouteVisibilitySnapshot, what: 'route' | 'surface') => void) | null = null;
  private writes = 0;
  private snapshot = this.emptySnapshot();

  setRoute(route: { routeId?: string | null; screenId?: string | null }): void {
    const routeId = trimmedOrNull(route.routeId);
    const screenId = trimmedOrNull(route.screenId);
    if (routeId === this.snapshot.routeId && screenId === this.snapshot.screenId) return;
    this.snapshot = { ...this.snapshot, routeId, screenId, timestamp: phoneTime.now() };
    this.onChange?.(this.getSnapshot(), 'route');
  }

  setBanner(slot: string, id: string | null, priority = 0): void {
    this.write('banner', slot, id, priority);
  }

  setModal(slot: string, id: string | null, priority = 0): void {
    this.write('modal', slot, id, priority);
  }

  setDialog(slot: string, id: string | null, priority = 0): void {
    this.write('dialog', slot, id, priority);
  }

  getSnapshot(): RouteVisibilitySnapshot {
    return { ...this.snapshot };
  }

  private write(kind: SurfaceKind, slot: string, id: string | null, priority: number): void {
    this.writes += 1;
    this.slots[kind].set(slot, { id: trimmedOrNull(id), priority, order: this.writes });
    const earlier = this.snapshot;
    const field = TOP_FIELDS[kind];
    this.snapshot = { ...earlier, [field]: this.topOf(kind), timestamp: phoneTime.now() };
    if (this.snapshot[field] !== earlier[field]) this.onChange?.(this.getSnapshot(), 'surface');
  }

  private topOf(kind: SurfaceKind): string | null {
    const claims = [...this.slots[kind].values()].filter(({ id }) => id !== null);
    claims.sort((a, b) => b.priority - a.priority || b.order - a.order);
    return claims[0]?.id ?? null;
  }

  private emptySnapshot(): RouteVisibilitySnapshot {
    const timestamp = phoneTime.now();
    return { routeId: null, screenId: null, topModalId: null, topDialogId: null, bannerId: null, timestamp };
  }
}

export const routeVisibilityService = new RouteVisibilityService();
