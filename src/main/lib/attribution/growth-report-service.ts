import { randomUUID } from 'node:crypto';
import {
  type ClientSecurityContext,
  growthSecurityHeaders,
} from '#main/auth/device-token/client-security-context.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type GrowthReport, GrowthReportRepository } from './growth-journal.ts';

const requestTimeoutMs = 10_000;
const transientStatuses: ReadonlySet<number> = new Set([408, 425, 429]);

interface ReporterDeps {
  endpoint: URL;
  attributionId: string | null;
  /** The journal. */
  file: string;
  deviceId: () => string;
  security: () => Promise<ClientSecurityContext>;
  fetch: typeof fetch;
  log: Pick<CategoryLogger, 'warn'>;
}

/** Reports the milestones of this installation to the growth service, each once. */
export class DesktopGrowthReportService {
  readonly #deps: ReporterDeps;
  readonly #journal: GrowthReportRepository;
  #last: Promise<unknown> = Promise.resolve();
  #isFirstOpenSettled = false;

  constructor(deps: ReporterDeps) {
    this.#deps = deps;
    this.#journal = new GrowthReportRepository(deps.file);
  }

  /** Records the first start and tries to report it. Returns false once nothing is left to do. */
  captureFirstOpen(): boolean {
    if (this.#isFirstOpenSettled) return false;
    const isSettled = this.#serialize(async () => {
      await this.#record({ key: 'first_open', event: 'first_open' });
      return (await this.#deliver()).some(
        ({ event, settledAt }) => event === 'first_open' && settledAt !== undefined,
      );
    });
    isSettled.then(
      (settled) => (this.#isFirstOpenSettled ||= settled),
      (error: unknown) => {
        // Without its journal, the reporter does not know what it has reported already.
        this.#isFirstOpenSettled = true;
        this.#deps.log.warn('Failed to keep the growth reports', { reason: errorMessage(error) });
      },
    );
    return true;
  }

  /** Records that the user has seen the home page. `flush` reports it. */
  homepageRegistrationSucceeded(userId: string): void {
    const key = `homepage:${sha256Hex(userId)}`;
    this.#serialize(() => this.#record({ key, event: 'homepage_registration', userId })).catch(
      () => {},
    );
  }

  /** Sends what has not been reported yet. */
  async flush(): Promise<void> {
    await this.#serialize(() => this.#deliver());
  }

  /** The journal is read and written as a whole, so that only one operation may use it at a time. */
  #serialize<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.#last.then(work, work);
    this.#last = result;
    return result;
  }

  async #record(report: Pick<GrowthReport, 'key' | 'event' | 'userId'>): Promise<void> {
    const entries = await this.#journal.read();
    if (entries.some(({ key }) => key === report.key)) return;
    const entry = { ...report, eventId: randomUUID(), occurredAt: Date.now() };
    await this.#journal.save([...entries, entry]);
  }

  async #deliver(): Promise<GrowthReport[]> {
    const entries = await this.#journal.read();
    for (const [index, entry] of entries.entries()) {
      if (entry.settledAt !== undefined || !(await this.#send(entry))) continue;
      const { userId: _reported, ...settled } = entry;
      entries[index] = { ...settled, settledAt: Date.now() };
      await this.#journal.save(entries);
    }
    return entries;
  }

  /** Returns whether the report is settled. It is also if the service refuses it for good. */
  async #send({ event, eventId, userId, occurredAt }: GrowthReport): Promise<boolean> {
    const { endpoint, attributionId, deviceId, security, fetch } = this.#deps;
    const context = await security();
    const body = {
      event,
      event_id: eventId,
      occurred_at: occurredAt,
      origin_client_type: 'pc',
      device_id: deviceId(),
      ...(attributionId && { attribution_id: attributionId }),
      ...(userId && { user_id: userId }),
      ...(context.ip && { client_ip: context.ip }),
    };
    try {
      const { status } = await withDeadline(requestTimeoutMs, (signal) =>
        fetch(endpoint, {
          method: 'POST',
          headers: growthSecurityHeaders(context),
          body: JSON.stringify(body),
          credentials: 'omit',
          redirect: 'error',
          signal,
        }),
      );
      return status < 500 && !transientStatuses.has(status);
    } catch {
      return false;
    }
  }
}
