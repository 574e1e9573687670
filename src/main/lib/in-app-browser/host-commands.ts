import { randomUUID } from 'node:crypto';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { IN_APP_BROWSER_OPEN } from '#shared/in-app-browser/records.ts';
import type { InAppBrowserSessionRef } from '#shared/in-app-browser/session-ref.ts';
import type { BrowserEvents } from './browser-events.ts';

type Outcome = 'completed' | 'failed' | 'timed-out';

const answerTimeoutMs = 5000;

/** Asks a window's page to show a browser session, and waits until it has done so. */
export class BrowserHostCommands {
  readonly #events: Pick<BrowserEvents, 'emit'>;
  readonly #waiting = new Map<string, { windowId: number; finish: (outcome: Outcome) => void }>();

  constructor(deps: { events: Pick<BrowserEvents, 'emit'> }) {
    this.#events = deps.events;
  }

  requestHostCommandToRenderer(
    windowId: number,
    command: {
      source: string;
      identityScope: LocalIdentityScope | undefined;
      args: [InAppBrowserSessionRef];
    },
  ): Promise<{ type: Outcome }> {
    return new Promise((resolve) => {
      const id = randomUUID();
      const finish = (type: Outcome): void => {
        clearTimeout(timer);
        this.#waiting.delete(id);
        resolve({ type });
      };
      const timer = setTimeout(() => finish('timed-out'), answerTimeoutMs).unref();
      this.#waiting.set(id, { windowId, finish });
      this.#events.emit(
        { type: 'host-command', id, command: IN_APP_BROWSER_OPEN, ...command },
        windowId,
      );
    });
  }

  completeHostCommand(id: string, windowId: number, isCompleted: boolean): void {
    const waiting = this.#waiting.get(id);
    if (waiting?.windowId === windowId) waiting.finish(isCompleted ? 'completed' : 'failed');
  }
}
