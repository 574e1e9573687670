import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { IlinkAccount, IlinkClient } from './ilink/ilink-client.ts';
import { TypingStatus } from './ilink/ilink-records.ts';

interface Deps {
  client: Pick<IlinkClient, 'getConfig' | 'sendTyping'>;
  /** Throws once the channel has stopped or its identity has left. */
  assertCurrent: () => void;
  log: CategoryLogger;
}

const TYPING_TICKET_TTL_MS = 30 * 60_000;
/** WeChat hides the indicator if it is not renewed. */
const TYPING_KEEPALIVE_MS = 5000;

/** Shows users that the agent is at work. A failure is logged and never reaches the reply. */
export class TypingIndicator {
  readonly #deps: Deps;
  readonly #tickets = new Map<string, { ticket: string; cachedAt: number }>();
  readonly #keepalives = new Map<string, NodeJS.Timeout>();
  /** A stop waits for a start that is under way, which would otherwise leave its timer behind. */
  readonly #changes = new KeyedMutex();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async getTypingTicket(
    { baseUrl, botToken: token }: IlinkAccount,
    userId: string,
    contextToken?: string,
  ): Promise<string | undefined> {
    const cached = this.#tickets.get(userId);
    if (cached && Date.now() - cached.cachedAt < TYPING_TICKET_TTL_MS) return cached.ticket;
    const { client, assertCurrent, log } = this.#deps;
    const user = userId.slice(0, 8);
    try {
      const request = { baseUrl, token, ilinkUserId: userId, contextToken };
      const { ret, errmsg, typing_ticket: ticket } = await client.getConfig(request);
      if (ret) {
        log.warn('Failed to get a typing ticket', { user, ret, errmsg });
        return undefined;
      }
      if (!ticket) return undefined;
      assertCurrent();
      this.#tickets.set(userId, { ticket, cachedAt: Date.now() });
      return ticket;
    } catch (error) {
      log.warn('Failed to get a typing ticket', { user, error: errorMessage(error) });
      return undefined;
    }
  }

  startTypingIndicator(
    account: IlinkAccount,
    userId: string,
    contextToken?: string,
  ): Promise<void> {
    return this.#changes.run(userId, () => this.#start(account, userId, contextToken));
  }

  stopTypingIndicator(account: IlinkAccount, userId: string): Promise<void> {
    return this.#changes.run(userId, async () => {
      this.#deps.assertCurrent();
      this.#clearKeepalive(userId);
      const cached = this.#tickets.get(userId);
      if (cached) await this.#send(account, userId, cached.ticket, TypingStatus.CANCEL);
    });
  }

  /** Stops all timers, because the channel stops. */
  dispose(): void {
    for (const userId of Array.from(this.#keepalives.keys())) this.#clearKeepalive(userId);
  }

  async #start(account: IlinkAccount, userId: string, contextToken?: string): Promise<void> {
    const { client, assertCurrent, log } = this.#deps;
    const user = userId.slice(0, 8);
    const ticket = await this.getTypingTicket(account, userId, contextToken);
    assertCurrent();
    if (!ticket) {
      log.debug('No typing ticket, so the typing indicator is not shown', { user });
      return;
    }
    if (!(await this.#send(account, userId, ticket, TypingStatus.TYPING))) return;
    assertCurrent();
    this.#clearKeepalive(userId);
    const body = { ilink_user_id: userId, typing_ticket: ticket, status: TypingStatus.TYPING };
    const renew = async (): Promise<void> => {
      try {
        assertCurrent();
        await client.sendTyping(account, body);
      } catch (error) {
        log.debug('Failed to renew the typing indicator', { user, error: errorMessage(error) });
      }
    };
    const timer = setInterval(() => void renew(), TYPING_KEEPALIVE_MS);
    timer.unref();
    this.#keepalives.set(userId, timer);
  }

  async #send(
    account: IlinkAccount,
    userId: string,
    ticket: string,
    status: number,
  ): Promise<boolean> {
    const { client, log } = this.#deps;
    try {
      await client.sendTyping(account, { ilink_user_id: userId, typing_ticket: ticket, status });
      return true;
    } catch (error) {
      const fields = { user: userId.slice(0, 8), status, error: errorMessage(error) };
      log.warn('Failed to change the typing indicator', fields);
      return false;
    }
  }

  #clearKeepalive(userId: string): void {
    clearInterval(this.#keepalives.get(userId));
    this.#keepalives.delete(userId);
  }
}
