import { AgentCapabilityError } from '#shared/apps/errors.ts';

const maxRequestsPerHour = 100;
const hourMs = 60 * 60_000;

/**
 * Bounds how often an application asks agents and models by itself. The user pays for the answers, and a faulty loop
 * never ends.
 */
export class RequestLimit {
  /** Not read from the application's database, where it can delete its sessions. */
  readonly #requestedAt = new Map<string, readonly number[]>();

  /** Counts a request, or throws `CAPABILITY_UNAVAILABLE` if there were too many. */
  count(appId: string): void {
    const now = performance.now();
    const recent = (this.#requestedAt.get(appId) ?? []).filter((at) => now - at < hourMs);
    if (recent.length >= maxRequestsPerHour) {
      const message = `An application can ask the agent at most ${maxRequestsPerHour} times in an hour`;
      throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message);
    }
    this.#requestedAt.set(appId, [...recent, now]);
  }
}
