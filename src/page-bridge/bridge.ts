import type { PageShell } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { DesktopEvents, DesktopMessages, DesktopRequests } from '#shared/desktop-api.ts';

// A channel's values are `unknown` until the feature that serves it declares them in `desktop-api.ts`.

export type RequestMember<Channel> = Channel extends keyof DesktopRequests
  ? (...args: Parameters<DesktopRequests[Channel]>) => Promise<ReturnType<DesktopRequests[Channel]>>
  : (...args: unknown[]) => Promise<unknown>;

type MessageMember<Channel> = Channel extends keyof DesktopMessages
  ? (...args: DesktopMessages[Channel]) => void
  : (...args: unknown[]) => void;

export type EventMember<Channel> = (
  listener: (
    payload: Channel extends keyof DesktopEvents ? DesktopEvents[Channel] : unknown,
  ) => void,
) => Dispose;

export type BridgeShell = Pick<PageShell, 'invoke' | 'send' | 'on'>;

/** Builds the members of `desktopApi` from channel names. */
export class Bridge {
  readonly #shell: BridgeShell;
  readonly #revocations: Set<Dispose>;

  /** Every open subscription is kept in `revocations`, so that it can be ended when the page loses access. */
  constructor(shell: BridgeShell, revocations: Set<Dispose>) {
    this.#shell = shell;
    this.#revocations = revocations;
  }

  /** Returns a member that sends a request and resolves with the reply. */
  request<Channel extends string>(channel: Channel): RequestMember<Channel> {
    return ((...args: unknown[]) => this.#shell.invoke(channel, ...args)) as RequestMember<Channel>;
  }

  /** Returns a member that sends a one-way message. */
  message<Channel extends string>(channel: Channel): MessageMember<Channel> {
    return ((...args: unknown[]) => this.#shell.send(channel, ...args)) as MessageMember<Channel>;
  }

  /** Returns a member that subscribes to a channel and returns the function that unsubscribes. */
  event<Channel extends string>(channel: Channel): EventMember<Channel> {
    return (listener) => {
      const remove = this.#shell.on(channel, (payload) => listener(payload as never));
      const unsubscribe = (): void => {
        if (this.#revocations.delete(unsubscribe)) remove();
      };
      this.#revocations.add(unsubscribe);
      return unsubscribe;
    };
  }
}
