import { Listeners } from '@/utils/listeners';

export interface AlertRequest {
  title: string;
  message?: string;
  /** The first one is the way out, which the phone's Back button also takes. */
  buttons?: readonly string[];
  /** The last button gives something up: the way out is the one that stands out. */
  destructive?: boolean;
}

export interface OpenAlert extends AlertRequest {
  id: number;
  answer: (button: number) => void;
}

/**
 * Messages that the worker has to answer before anything else, from wherever they come. They outlive the screen that
 * asked: the alert host of the application draws them, one after the other.
 */
export class AlertService {
  private waiting: readonly OpenAlert[] = [];
  private count = 0;
  private readonly listeners = new Listeners();

  /** Answers the place of the pressed button. */
  show(request: AlertRequest): Promise<number> {
    return new Promise((resolve) => {
      const alert: OpenAlert = {
        ...request,
        id: ++this.count,
        answer: (button) => {
          if (!this.waiting.includes(alert)) return;
          this.change(this.waiting.filter((other) => other !== alert));
          resolve(button);
        },
      };
      this.change([...this.waiting, alert]);
    });
  }

  /** The one to be drawn now. */
  current = (): OpenAlert | null => this.waiting[0] ?? null;

  readonly subscribe = this.listeners.add;

  private change(waiting: readonly OpenAlert[]): void {
    this.waiting = waiting;
    this.listeners.tell();
  }
}

export const alertService = new AlertService();
