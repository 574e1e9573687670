import type { CallToolResult } from '@modelcontextprotocol/client';
import * as z from 'zod';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export type UserNameCache = Map<string, string>;

export interface UserListState {
  /** In milliseconds; 0 before the first success. */
  lastFetchedAt: number;
  /** Whether the list is being fetched in the background. */
  refreshing: boolean;
}

interface Deps {
  /** Calls a tool of the MCP client "wecom-mcp". */
  callTool: (name: string, input: Record<string, unknown>) => Promise<CallToolResult>;
  /** Throws once the look-up belongs to an earlier start of the channel. */
  assertLookupActivation: () => void;
  log: CategoryLogger;
}

const USER_LIST_REFETCH_INTERVAL_MS = 10 * 60_000;

const userListSchema = z.object({
  errcode: z.literal(0).default(0),
  userlist: z.array(z.object({ userid: z.string(), name: z.string() }).partial()),
});

/** Looks up the names of WeCom's users in the list that the bot may read. */
export class WecomUserNames {
  readonly #deps: Deps;
  readonly #fetches = new SingleFlight<UserListState, void>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async resolveUserName(
    userId: string,
    cache: UserNameCache,
    state: UserListState,
  ): Promise<string | undefined> {
    this.#deps.assertLookupActivation();
    const { lastFetchedAt } = state;
    const isStale =
      lastFetchedAt > 0 && Date.now() - lastFetchedAt >= USER_LIST_REFETCH_INTERVAL_MS;
    const known = cache.get(userId);
    if (known !== undefined) {
      if (isStale && !state.refreshing) this.#refresh(cache, state);
      return known;
    }
    if (lastFetchedAt === 0 || isStale) await this.fetchUserList(cache, state);
    return cache.get(userId);
  }

  /** Leaves the cache as it is if the list cannot be read. Concurrent callers share one request. */
  fetchUserList(cache: UserNameCache, state: UserListState): Promise<void> {
    return this.#fetches.run(state, () => this.#fetchUserList(cache, state));
  }

  async #fetchUserList(cache: UserNameCache, state: UserListState): Promise<void> {
    const { callTool, assertLookupActivation, log } = this.#deps;
    try {
      const { isError, content } = await callTool('get_userlist', {});
      const text = content[0]?.type === 'text' ? content[0].text : '';
      const { data: list } = userListSchema.safeParse(isError || !text ? {} : JSON.parse(text));
      if (!list) {
        log.debug('The list of WeCom users cannot be read', { isError: isError === true });
        return;
      }
      assertLookupActivation();
      let changed = 0;
      for (const { userid, name } of list.userlist) {
        if (!userid || !name) continue;
        if (cache.get(userid) !== name) changed++;
        cache.set(userid, name);
      }
      state.lastFetchedAt = Date.now();
      const fields = { listed: list.userlist.length, known: cache.size, changed };
      log.info('Fetched the list of WeCom users', fields);
    } catch (error) {
      log.debug('Failed to fetch the list of WeCom users', { error: errorMessage(error) });
    }
  }

  #refresh(cache: UserNameCache, state: UserListState): void {
    state.refreshing = true;
    void this.fetchUserList(cache, state).finally(() => (state.refreshing = false));
  }
}
