import { randomUUID } from 'node:crypto';
import type { SubmittedTurn } from '#main/lib/chat-sessions/queue/turn-submitter.ts';

type SteerDisposition = 'accepted' | 'not_running' | 'conflict';

interface Steer {
  readonly text: string;
  readonly result: Promise<{ readonly disposition: SteerDisposition }>;
}

interface Deps {
  /** Throws once the application may no longer work with its agent. */
  readonly assertActive: () => void;
  /** The conversation may still answer somebody else. */
  readonly isRunning: () => boolean;
  /** Sends a message that joins the running turn. */
  readonly submit: (userMessageId: string, text: string) => Promise<SubmittedTurn>;
}

/** The messages that are sent into one run while it goes on. */
export class RunSteers {
  readonly #deps: Deps;
  readonly #steers = new Map<string, Steer>();
  /** The messages that the agent has not read yet, by their ids. */
  readonly #unread = new Map<string, { readonly text: string; readonly onRead: () => void }>();
  #isClosed = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Sends a message. Resolves once the agent has read it, or with "not_running" if the turn ends without it. The message is
   * then gone from the conversation. A repeated request sends nothing again.
   */
  async request(
    clientRequestId: string,
    text: string,
  ): Promise<{ readonly disposition: SteerDisposition }> {
    const known = this.#steers.get(clientRequestId);
    if (known) return known.text === text ? known.result : { disposition: 'conflict' };
    if (this.#isClosed) return { disposition: 'not_running' };
    this.#deps.assertActive();
    const result = Promise.resolve().then(() => this.#send(text));
    this.#steers.set(clientRequestId, { text, result });
    return result;
  }

  /** Notes that the agent has read a message. Returns its text, or undefined if it was not sent here. */
  noteRead(messageId: string): string | undefined {
    const steer = this.#unread.get(messageId);
    this.#unread.delete(messageId);
    steer?.onRead();
    return steer?.text;
  }

  /** Accepts no more messages. */
  close(): void {
    this.#isClosed = true;
  }

  async #send(text: string): Promise<{ readonly disposition: SteerDisposition }> {
    const { isRunning, submit } = this.#deps;
    if (!isRunning() || this.#isClosed) return { disposition: 'not_running' };
    const userMessageId = randomUUID();
    const read = new Promise<boolean>((resolve) => {
      this.#unread.set(userMessageId, { text, onRead: () => resolve(true) });
    });
    const submitted = await submit(userMessageId, text);
    const ended = submitted.outcome.then(({ type }) => type.startsWith('turn.'));
    const wasRead = await Promise.race([read, ended]);
    this.#unread.delete(userMessageId);
    return { disposition: wasRead ? 'accepted' : 'not_running' };
  }
}
