import type { LocalIdentityScope } from '#shared/identity.ts';
import { prepared, writeTransaction } from '#main/lib/data/db/database.ts';
import { parseJson } from '#shared/json.ts';
import { DesktopSessionSdkError } from './errors.ts';

/** The answer to a request that was carried out. */
export interface IdempotencyRecord {
  scope: string;
  key: string;
  /** Tells a repetition from another request with the same key. */
  fingerprint: string;
  /** JSON data. */
  response: unknown;
  /** ISO 8601 times. */
  createdAt: string;
  updatedAt: string;
}

export interface IdempotencyStore {
  get(scope: string, key: string): IdempotencyRecord | undefined;
  put(record: IdempotencyRecord): void;
}

/** Carries out each request once, however often it arrives. */
export class IdempotencyManager {
  readonly #store: IdempotencyStore;
  readonly #now: () => Date;
  readonly #running = new Map<string, Promise<unknown>>();

  constructor({ store, now = () => new Date() }: { store: IdempotencyStore; now?: () => Date }) {
    this.#store = store;
    this.#now = now;
  }

  /** Returns the stored answer, or that of `work`. A failure is not stored, so the request can be repeated. */
  async run<Response>(
    scope: string,
    key: string,
    fingerprint: string,
    work: () => Promise<Response>,
  ): Promise<Response> {
    const runKey = JSON.stringify([scope, key]);
    const running = this.#running.get(runKey);
    const shared = running && { response: (await running) as Response };
    const stored = this.#store.get(scope, key);
    if (stored) {
      if (stored.fingerprint !== fingerprint) {
        throw new DesktopSessionSdkError(
          'ALREADY_EXISTS',
          'IDEMPOTENCY_CONFLICT',
          'the key was used for another request',
          { scope, key },
        );
      }
      return stored.response as Response;
    }
    if (shared) return shared.response;
    const started = this.#start({ scope, key, fingerprint }, work);
    this.#running.set(runKey, started);
    try {
      return await started;
    } finally {
      this.#running.delete(runKey);
    }
  }

  async #start<Response>(
    request: Pick<IdempotencyRecord, 'scope' | 'key' | 'fingerprint'>,
    work: () => Promise<Response>,
  ): Promise<Response> {
    const response = await work();
    const now = this.#now().toISOString();
    this.#store.put({ ...request, response, createdAt: now, updatedAt: now });
    return response;
  }
}

/** How long a repeated request is recognised. A computer that was off repeats its requests when it is back. */
const retentionDays = 30;

interface StoredResult {
  fingerprint: string;
  response: string;
  createdAt: number;
  updatedAt: number;
}

/** Keeps the answers of an identity in the main database, so that they survive a restart. */
export function createIdempotencyStore({ identityKey }: LocalIdentityScope): IdempotencyStore {
  return {
    get: (scope, key) => {
      const stored = prepared<StoredResult>(
        `SELECT fingerprint, response, created_at AS createdAt, updated_at AS updatedAt
         FROM session_operation_results
         WHERE identity_key = $identityKey AND scope = $scope AND key = $key`,
      ).get({ identityKey, scope, key });
      if (!stored) return undefined;
      return {
        scope,
        key,
        fingerprint: stored.fingerprint,
        response: parseJson(stored.response),
        createdAt: new Date(stored.createdAt * 1000).toISOString(),
        updatedAt: new Date(stored.updatedAt * 1000).toISOString(),
      };
    },
    put: ({ scope, key, fingerprint, response, createdAt, updatedAt }) =>
      writeTransaction(() => {
        prepared(
          `INSERT INTO session_operation_results
             (identity_key, scope, key, fingerprint, response, created_at, updated_at)
           VALUES ($identityKey, $scope, $key, $fingerprint, $response,
             unixepoch($createdAt), unixepoch($updatedAt))`,
        ).run({
          identityKey,
          scope,
          key,
          fingerprint,
          response: JSON.stringify(response ?? null),
          createdAt,
          updatedAt,
        });
        prepared(
          `DELETE FROM session_operation_results
           WHERE created_at < unixepoch($createdAt, '-${retentionDays} days')`,
        ).run({ createdAt });
      }),
  };
}
