import { randomUUID } from 'node:crypto';

/** An automatic reply that is being sent. */
export interface PendingAutoReply {
  readonly id: string;
  readonly completed: Promise<void>;
}

/** Lets later messages of a conversation wait for its automatic reply, so that they arrive after it. */
export class PendingAutoReplyGuard {
  readonly #current = new Map<string, PendingAutoReply>();
  readonly #triggers = new Map<PendingAutoReply, () => void>();

  /** Starts a reply. It takes the place of the key's earlier one, whose waiters still wait for that. */
  begin(key: string): PendingAutoReply {
    let trigger = (): void => {};
    const completed = new Promise<void>((resolve) => {
      trigger = resolve;
    });
    const token = { id: randomUUID(), completed };
    this.#current.set(key, token);
    this.#triggers.set(token, trigger);
    return token;
  }

  isCurrent(key: string, token: PendingAutoReply): boolean {
    return this.#current.get(key) === token;
  }

  complete(key: string, token: PendingAutoReply): void {
    this.#triggers.get(token)?.();
    this.#triggers.delete(token);
    if (this.isCurrent(key, token)) this.#current.delete(key);
  }

  /** Resolves with true once the key's reply is out, or with false when the time is up. */
  async waitForCurrent(key: string, timeoutMs?: number): Promise<boolean> {
    const token = this.#current.get(key);
    if (!token) return true;
    if (timeoutMs === undefined) {
      await token.completed;
      return true;
    }
    return new Promise((resolve) => {
      const timer = setTimeout(() => resolve(false), Math.max(0, timeoutMs));
      void token.completed.then(() => {
        clearTimeout(timer);
        resolve(true);
      });
    });
  }

  cancel(key: string): void {
    const token = this.#current.get(key);
    if (token) this.complete(key, token);
  }

  clear(): void {
    for (const key of Array.from(this.#current.keys())) this.cancel(key);
  }
}
