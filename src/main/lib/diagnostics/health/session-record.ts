import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { release } from 'node:os';
import path from 'node:path';
import * as z from 'zod';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import type { CrashReportOffer } from '#shared/diagnostics/crash-report.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { getFatalArtifactDirectories } from '../archive/crash-dumps.ts';

const sessionSchema = z.object({
  startedAt: z.iso.datetime(),
  version: z.string(),
  platform: z.string(),
  osVersion: z.string(),
  pid: z.number(),
  /** Missing if the session did not end in order. */
  endedAt: z.string().optional(),
  /** Set if it is known that the session crashed, but the user has not decided about a report. */
  hasCrashed: z.boolean().optional(),
});
export type SessionFacts = z.infer<typeof sessionSchema>;

/** Writes down when the application starts and ends, so that the next start knows whether it crashed. */
export class SessionRecord {
  /** The session before this one, if it is known. */
  readonly previous: SessionFacts | undefined;
  readonly #file: string;
  readonly #current: SessionFacts;
  /** A crashed session that the user has not decided about. The next start asks again. */
  #undecided: SessionFacts | undefined;
  #isQuitting = false;

  constructor({ file, current }: { file: string; current: SessionFacts }) {
    this.#file = file;
    this.#current = current;
    this.previous = readSession(file);
    if (!this.previous?.endedAt) this.#undecided = this.previous;
    this.#write(current);
  }

  get startedAt(): string {
    return this.#current.startedAt;
  }

  /** Lets the next start ask about the previous session again, as long as there is an offer to report it. */
  keepPrevious(offer: Pick<CrashReportOffer, 'crashed'> | null): void {
    this.#undecided =
      offer && this.previous
        ? { ...this.previous, hasCrashed: offer.crashed === 'application' }
        : undefined;
  }

  /**
   * Notes that the session ends in order, or that it goes on after all. This must not wait until the services have
   * stopped: when the user logs out, the system may kill the process before.
   */
  setQuitting(isQuitting: boolean): void {
    if (isQuitting === this.#isQuitting) return;
    this.#isQuitting = isQuitting;
    const ended = { ...this.#current, endedAt: new Date().toISOString() };
    this.#write(isQuitting ? (this.#undecided ?? ended) : this.#current);
  }

  /** Synchronous, since the process may be about to exit. */
  #write(facts: SessionFacts): void {
    try {
      writeFileSync(this.#file, JSON.stringify(facts), { mode: 0o600 });
    } catch (error) {
      const data = { error: errorMessage(error) };
      createCategoryLogger('CrashReports').warn('Failed to record the session', data);
    }
  }
}

function readSession(file: string): SessionFacts | undefined {
  try {
    return sessionSchema.safeParse(parseJson(readFileSync(file, 'utf8'))).data;
  } catch {
    return undefined;
  }
}

const record = new LazyService(() => {
  const session = new SessionRecord({
    file: path.join(getDeviceUserDataDir(), 'session.json'),
    current: {
      startedAt: new Date(performance.timeOrigin).toISOString(),
      version: getApplicationVersion(),
      platform: process.platform,
      osVersion: release(),
      pid: process.pid,
    },
  });
  // Some ends skip the quit sequence, for example a second interrupt signal. They are no crashes either.
  process.once('exit', () => session.setQuitting(true));
  return session;
});

export const getSessionRecord = record.get;

/** Records this session, and lets the runtime write a report when it runs out of memory. */
export function startSessionRecord(): void {
  getSessionRecord();
  const { nodeReports } = getFatalArtifactDirectories(getDeviceUserDataDir());
  mkdirSync(nodeReports, { recursive: true, mode: 0o700 });
  // The report would look up the names of all connected computers.
  Object.assign(process.report, { excludeNetwork: true });
  process.report.directory = nodeReports;
  process.report.reportOnFatalError = true;
}
