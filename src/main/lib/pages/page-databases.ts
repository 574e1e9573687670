import * as z from 'zod';
import { delay } from '#shared/async/abort.ts';
import { hasStatus, PageServiceError } from './errors.ts';
import { pagePath, type PagesClient, parseAnswer, type PublishCredential } from './pages-client.ts';

interface Deps {
  client: PagesClient;
  now?: () => number;
  wait?: typeof delay;
}

const readyTimeoutMs = 180_000;
const pollIntervalMs = 5000;
const maxSqlBytes = 1_048_576;
const runningStates = new Set(['running', 'ready', 'active']);
const unavailableStates = new Set(['archived', 'archiving', 'restoring', 'deleting']);

const text = z.string().nullish();
const statusSchema = z.object({ state: text, errorMessage: text, error_message: text }).nullish();
const migrationSchema = z
  .object({
    schemaName: text,
    schema_name: text,
    supabaseInstanceId: text,
    supabase_instance_id: text,
  })
  .nullish();

/** Returns the trimmed SQL. Throws if it is empty or too large. */
export function normalizeMigrationSql(given: string): string {
  const sql = given.trim();
  if (!sql) throw new PageServiceError('Migration SQL is required', 400);
  if (Buffer.byteLength(sql) > maxSqlBytes) {
    throw new PageServiceError('Migration SQL is too large', 400);
  }
  return sql;
}

/** Talks to the databases that the service runs for dynamic pages. */
export class PageDatabases {
  readonly #deps: Required<Deps>;

  constructor({ client, now = Date.now, wait = delay }: Deps) {
    this.#deps = { client, now, wait };
  }

  /** Requests the page's database if it has none, and resolves when it runs. */
  async ensureDatabaseReady(credential: PublishCredential, domain: string, signal?: AbortSignal) {
    const { client, now, wait } = this.#deps;
    const send = (method: 'GET' | 'POST') =>
      client.credentialRequest(credential, method, pagePath(domain, '/database'), { signal });
    const read = async () => parseAnswer(statusSchema, await send('GET'), 'database status');
    if (!(await read())?.state) {
      await send('POST').catch((error: unknown) => {
        // A parallel call has requested it already.
        if (!hasStatus(error, 409)) throw error;
      });
    }
    const deadline = now() + readyTimeoutMs;
    while (now() < deadline) {
      signal?.throwIfAborted();
      if (isRunning(await read())) return;
      await wait(pollIntervalMs, signal);
    }
    throw new PageServiceError('Database provisioning timed out', 504);
  }

  async migrate(credential: PublishCredential, domain: string, sql: string, signal?: AbortSignal) {
    await this.ensureDatabaseReady(credential, domain, signal);
    const path = pagePath(domain, '/database/migrate');
    const options = { body: { sql }, signal };
    const body = await this.#deps.client.credentialRequest(credential, 'POST', path, options);
    const answer = parseAnswer(migrationSchema, body, 'migration result');
    return {
      domain,
      schemaName: answer?.schemaName ?? answer?.schema_name,
      supabaseInstanceId: answer?.supabaseInstanceId ?? answer?.supabase_instance_id,
    };
  }
}

/** Throws for a state from which the database will not start by itself. */
function isRunning(status: z.infer<typeof statusSchema>): boolean {
  const state = status?.state ?? '';
  if (state === 'error') {
    const message = status?.errorMessage || status?.error_message;
    throw new PageServiceError(message || 'Database provisioning failed', 409);
  }
  if (unavailableStates.has(state)) {
    throw new PageServiceError(`Database is unavailable (${state})`, 409);
  }
  return runningStates.has(state);
}
