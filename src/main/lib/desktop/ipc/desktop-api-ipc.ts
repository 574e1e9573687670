import type { z } from 'zod';
import { getShell } from '../shell.ts';
import type { Ipc, Sender } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { DesktopEvents, DesktopRequests } from '#shared/desktop-api.ts';

type Arguments<Channel extends keyof DesktopRequests> = Parameters<DesktopRequests[Channel]>;
type Answer<Channel extends keyof DesktopRequests> = ReturnType<DesktopRequests[Channel]>;

/** The main process's side of `desktopApi`. */
export class DesktopApiIpc {
  readonly #ipc: () => Pick<Ipc, 'handle' | 'broadcast'>;

  constructor({ ipc }: { ipc: () => Pick<Ipc, 'handle' | 'broadcast'> }) {
    this.#ipc = ipc;
  }

  /** The schema of the arguments keeps out what no page of ours would send. */
  handle<Channel extends keyof DesktopRequests>(
    channel: Channel,
    schema: z.ZodType<Arguments<Channel>>,
    handler: (
      from: Sender,
      ...args: Arguments<Channel>
    ) => Answer<Channel> | Promise<Answer<Channel>>,
  ): Dispose {
    return this.#ipc().handle(channel, (from, ...args) => handler(from, ...schema.parse(args)));
  }

  broadcast<Channel extends keyof DesktopEvents>(
    channel: Channel,
    event: DesktopEvents[Channel],
  ): void {
    this.#ipc().broadcast(channel, event);
  }
}

export const desktopApiIpc = new DesktopApiIpc({ ipc: () => getShell().ipc });
