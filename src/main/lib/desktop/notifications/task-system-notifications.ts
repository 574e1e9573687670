import { randomUUID } from 'node:crypto';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { NotificationRequest } from './activation-uri.ts';
import type { DisplayNotification } from './notification-display.ts';

const maxActivations = 128;

interface Deps<Activation> {
  display: DisplayNotification;
  /** Called for a click. */
  open: (activation: Activation) => void;
  /** Called if the system shows no notifications. */
  onUnavailable: (request: NotificationRequest, activation: Activation) => void;
  log: CategoryLogger;
}

/** Shows notifications of the operating system, and remembers what a click on each of them opens. */
export class TaskSystemNotifications<Activation> {
  readonly #deps: Deps<Activation>;
  /** The oldest activation comes first. */
  readonly #taskActivations = new Map<string, Activation>();
  /** Closes the notifications that are still shown. */
  readonly #activeNotifications = new Map<string, AbortController>();

  constructor(deps: Deps<Activation>) {
    this.#deps = deps;
  }

  /** Shows the notification. Beyond 128, the oldest one is closed and no longer opens anything. */
  showTaskSystemNotification(request: NotificationRequest, activation: Activation): void {
    for (const id of this.#taskActivations.keys()) {
      if (this.#taskActivations.size < maxActivations) break;
      this.#taskActivations.delete(id);
      this.#activeNotifications.get(id)?.abort();
    }
    const taskActivationId = randomUUID();
    this.#taskActivations.set(taskActivationId, activation);
    void this.#show({ ...request, taskActivationId }, taskActivationId);
  }

  /** Returns what the notification opens. Each notification opens it once. */
  take(id: string): Activation | undefined {
    const activation = this.#taskActivations.get(id);
    this.#taskActivations.delete(id);
    return activation;
  }

  closeAll(): void {
    this.#taskActivations.clear();
    for (const shown of this.#activeNotifications.values()) shown.abort();
  }

  async #show(request: NotificationRequest, id: string): Promise<void> {
    const { display, open, onUnavailable, log } = this.#deps;
    const shown = new AbortController();
    this.#activeNotifications.set(id, shown);
    try {
      const outcome = await display(request, shown.signal);
      // A notification that has timed out may still be clicked in the desktop's list, which the system reports as a link.
      if (outcome === 'closed') return;
      const activation = this.take(id);
      if (activation === undefined) return;
      if (outcome === 'clicked') open(activation);
      else onUnavailable(request, activation);
    } catch (error) {
      log.warn('Failed to show a notification', { error: errorMessage(error) });
    } finally {
      this.#activeNotifications.delete(id);
    }
  }
}
