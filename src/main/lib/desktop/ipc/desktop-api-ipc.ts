import * as z from 'zod';
import type { Ipc, Sender } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { DesktopEvents, DesktopMessages, DesktopRequests } from '#shared/desktop-api.ts';
import { DESKTOP_API_ACCESS_CHANNEL } from '#shared/desktop-api/access.ts';
import { CodedError } from '#shared/errors.ts';
import { getShell } from '../shell.ts';
import { desktopApiTrust, type DesktopApiTrustRegistry } from './desktop-api-trust.ts';

type Arguments<Channel extends keyof DesktopRequests> = Parameters<DesktopRequests[Channel]>;
type Reply<Channel extends keyof DesktopRequests> = ReturnType<DesktopRequests[Channel]>;

interface Deps {
  ipc: () => Omit<Ipc, 'acceptChannels'>;
  trust: Pick<DesktopApiTrustRegistry, 'isTrusted'>;
}

/**
 * Installs the channels of `desktopApi` on the shell. A handler runs only for a trusted document and with
 * arguments that pass its schema. Each registration returns the function that removes it.
 */
export class DesktopApiIpc {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Answers the probe with which a page's bridge decides whether to expose `desktopApi`. */
  answerAccessProbe(): Dispose {
    const { ipc, trust } = this.#deps;
    return ipc().handleSync(DESKTOP_API_ACCESS_CHANNEL, (from) =>
      trust.isTrusted(from) ? 'allowed' : 'denied',
    );
  }

  handle<Channel extends keyof DesktopRequests>(
    channel: Channel,
    schema: z.core.$ZodType<Arguments<Channel>>,
    handler: (
      from: Sender,
      ...args: Arguments<Channel>
    ) => Reply<Channel> | Promise<Reply<Channel>>,
    deniedMessage?: string,
  ): Dispose {
    return this.#deps.ipc().handle(channel, this.#guard(schema, handler, deniedMessage));
  }

  /** Handles a request for which the page's script waits, so the handler must return quickly. */
  handleSync<Channel extends keyof DesktopRequests>(
    channel: Channel,
    schema: z.core.$ZodType<Arguments<Channel>>,
    handler: (from: Sender, ...args: Arguments<Channel>) => Reply<Channel>,
  ): Dispose {
    return this.#deps.ipc().handleSync(channel, this.#guard(schema, handler));
  }

  /** Listens for one-way messages. The shell logs a message that is refused. */
  on<Channel extends keyof DesktopMessages>(
    channel: Channel,
    schema: z.core.$ZodType<DesktopMessages[Channel]>,
    listener: (from: Sender, ...args: DesktopMessages[Channel]) => void,
  ): Dispose {
    return this.#deps.ipc().on(channel, this.#guard(schema, listener));
  }

  broadcast<Channel extends keyof DesktopEvents>(
    channel: Channel,
    event: DesktopEvents[Channel],
  ): void {
    this.#deps.ipc().broadcast(channel, event);
  }

  #guard<Args extends unknown[]>(
    schema: z.core.$ZodType<Args>,
    handler: (from: Sender, ...args: Args) => unknown,
    deniedMessage = 'desktopApi access denied',
  ) {
    return (from: Sender, ...args: unknown[]): unknown => {
      if (!this.#deps.trust.isTrusted(from)) {
        throw new CodedError('DESKTOP_API_ACCESS_DENIED', { message: deniedMessage });
      }
      return handler(from, ...z.parse(schema, args));
    };
  }
}

export const desktopApiIpc = new DesktopApiIpc({
  ipc: () => getShell().ipc,
  trust: desktopApiTrust,
});
