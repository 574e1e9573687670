import * as z from 'zod';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const cacheLifetimeMs = 10 * 60_000;
const retryBackoff = { firstMs: 60_000, maxMs: 8 * 60_000 };
const queryTimeoutMs = 5000;
const maxOutputBytes = 4096;
const failedMessage = 'Windows badge permission query failed';

const replySchema = z.object({ protocolVersion: z.literal(1), taskbarBadges: z.boolean() });

interface Deps {
  runProgram: RunProgram;
  /** The program that shows notifications on Windows. */
  helperPath: string;
  log: CategoryLogger;
}

/**
 * Asks Windows whether taskbar badges are switched on. Returns undefined if the helper fails, and throws if it cannot be
 * started.
 */
export async function readWindowsBadgePermission({
  runProgram,
  helperPath,
  log,
}: Deps): Promise<boolean | undefined> {
  const { exitCode, signal, stdout, stderr, timedOut, truncated } = await runProgram(
    helperPath,
    ['--query-badge-permission'],
    { timeout: queryTimeoutMs, maxOutput: maxOutputBytes },
  );
  if (exitCode === null && !signal && !timedOut) throw new Error(stderr);
  if (exitCode !== 0 || timedOut || truncated) {
    const [diagnostic] = /badge_permission: taskbar_badges: \d+/.exec(stderr) ?? [];
    log.warn(failedMessage, { reason: 'helper_failed', exitCode, diagnostic });
    return undefined;
  }
  const reply = replySchema.safeParse(parseJson(stdout)).data;
  if (!reply) {
    log.warn(failedMessage, { reason: 'invalid_response' });
    return undefined;
  }
  const { taskbarBadges } = reply;
  log.info('Windows badge permission checked', { taskbarBadges, allowed: taskbarBadges });
  return taskbarBadges;
}

interface Entry {
  allowed: boolean;
  checkedAt: number;
  failures: number;
  retryAt: number;
  flight?: Promise<boolean>;
}

interface CacheDeps {
  read: () => Promise<boolean | undefined>;
  now: () => number;
  log: CategoryLogger;
}

/** Remembers the answers of Windows, and asks less often after failures. */
export class WindowsBadgePermissions {
  readonly #deps: CacheDeps;
  readonly #entries = new Map<string, Entry>();

  constructor(deps: CacheDeps) {
    this.#deps = deps;
  }

  /** Returns whether badges are allowed. It never rejects: a failure means no. */
  queryWindowsBadgePermission(key: string, maxAgeMs = cacheLifetimeMs): Promise<boolean> {
    const entry: Entry = this.#entries.get(key) ?? {
      allowed: false,
      checkedAt: -Infinity,
      failures: 0,
      retryAt: 0,
    };
    this.#entries.set(key, entry);
    if (entry.flight) return entry.flight;
    const now = this.#deps.now();
    if (entry.failures > 0 && now < entry.retryAt) return Promise.resolve(false);
    if (entry.failures === 0 && now - entry.checkedAt < maxAgeMs) {
      return Promise.resolve(entry.allowed);
    }
    entry.flight = this.#check(entry).finally(() => delete entry.flight);
    return entry.flight;
  }

  async #check(entry: Entry): Promise<boolean> {
    const { read, now, log } = this.#deps;
    let answer: boolean | undefined;
    try {
      answer = await read();
    } catch (error) {
      log.warn(failedMessage, { reason: 'helper_start_failed', error: errorMessage(error) });
    }
    entry.checkedAt = now();
    entry.allowed = answer === true;
    if (answer === undefined) {
      entry.failures += 1;
      entry.retryAt = entry.checkedAt + backoffDelay(entry.failures - 1, retryBackoff);
    } else {
      entry.failures = 0;
      entry.retryAt = 0;
    }
    return entry.allowed;
  }
}
