import { appendFile, mkdir, readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { redactDiagnosticText } from '#main/lib/diagnostics/redaction.ts';
import { createCategoryLogger, getLogger } from '#main/lib/logging/logger.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const retentionMs = 7 * 24 * 60 * 60_000;
const secretField = /(?:api[_-]?key|token|secret|password|authorization|cookie)$/i;

interface Deps {
  isEnabled: () => boolean;
  getDirectory: () => string;
  now: () => number;
  maxFileBytes: number;
  log: CategoryLogger;
}

/** Records the agent SDK's messages as JSON lines, for diagnosis. Secrets are removed; the conversation is not. */
export class RawEngineMessageLog {
  readonly #deps: Deps;
  readonly #writes = new KeyedMutex();
  #current: { sessionId: string; file: string; byteCount: number } | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Appends the messages in the order of the calls. Never rejects. */
  async logRawClaudeMessage(sessionId: string, message: unknown): Promise<void> {
    const { isEnabled, now, log } = this.#deps;
    if (!isEnabled()) return;
    try {
      if (!/^[A-Za-z0-9-]+$/.test(sessionId))
        throw new Error('The session id is no safe file name');
      const entry = { timestamp: new Date(now()).toISOString(), data: message };
      const line = `${JSON.stringify(entry, redact)}\n`;
      await this.#writes.run('log', () => this.#append(sessionId, line));
    } catch (error) {
      log.warn('Failed to log', { error: errorMessage(error) });
    }
  }

  /** Deletes the logs that are past their retention. Never rejects. */
  async cleanupOldLogs(): Promise<void> {
    const { isEnabled, log } = this.#deps;
    if (!isEnabled()) return;
    try {
      const directory = await this.#ensureDirectory();
      const names = (await readdir(directory)).filter((name) => name.endsWith('.jsonl'));
      for (const name of names) await this.#removeIfOld(directory, name);
    } catch (error) {
      log.warn('Failed to cleanup old logs', { error: errorMessage(error) });
    }
  }

  async #append(sessionId: string, line: string): Promise<void> {
    const { now, maxFileBytes, log } = this.#deps;
    const directory = await this.#ensureDirectory();
    const previous = this.#current;
    let current = previous;
    if (current?.sessionId !== sessionId || current.byteCount >= maxFileBytes) {
      const timestamp = new Date(now()).toISOString().replaceAll(/[:.]/g, '-');
      const name = `${sessionId}_${timestamp}${previous ? `-${now()}` : ''}.jsonl`;
      current = { sessionId, file: path.join(directory, name), byteCount: 0 };
      this.#current = current;
    }
    if (previous?.sessionId !== sessionId) {
      this.cleanupOldLogs().catch((error: unknown) => {
        log.warn('Background cleanup failed', { error: errorMessage(error) });
      });
    }
    await appendFile(current.file, line, { mode: 0o600 });
    current.byteCount += Buffer.byteLength(line);
  }

  async #removeIfOld(directory: string, name: string): Promise<void> {
    const { now, log } = this.#deps;
    const file = path.join(directory, name);
    try {
      if (now() - (await stat(file)).mtimeMs <= retentionMs) return;
      await rm(file);
      log.debug(`Cleaned up old log: ${name}`);
    } catch (error) {
      log.warn(`Failed to check file ${name}`, { error: errorMessage(error) });
    }
  }

  async #ensureDirectory(): Promise<string> {
    const directory = this.#deps.getDirectory();
    await mkdir(directory, { recursive: true, mode: 0o700 });
    return directory;
  }
}

function redact(key: string, value: unknown): unknown {
  if (typeof value !== 'string') return value;
  return secretField.test(key) ? '[REDACTED]' : redactDiagnosticText(value);
}

let rawLog: RawEngineMessageLog | undefined;

/** Returns the application's log, which is off unless `NUVIKWORK_RAW_ENGINE_LOG` is "1". */
export function getRawEngineMessageLog(): RawEngineMessageLog {
  rawLog ??= new RawEngineMessageLog({
    isEnabled: () => process.env.NUVIKWORK_RAW_ENGINE_LOG === '1',
    // The general clean-up of logs leaves this directory alone.
    getDirectory: () => path.join(getLogger().getLogsDirectory(), 'claude'),
    now: Date.now,
    maxFileBytes: 10 * 1024 * 1024,
    log: createCategoryLogger('RawEngineLog'),
  });
  return rawLog;
}
