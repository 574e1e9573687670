import { existsSync, readFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import type { AuthRuntimeContextSnapshot } from '#main/auth/signed-in-account.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { isJsonValueAtDepth } from './json-value.ts';

export const VZX_DEBUG_SWITCH_COORDINATE = { namespace: 'sandbox', key: 'network.debug.enabled' };
export const VZX_DEBUG_RULES_COORDINATE = { namespace: 'sandbox', key: 'network.debug.rules' };

const entrySchema = z.object({
  namespace: z.string().min(1),
  key: z.string().min(1),
  value: z.unknown().refine((value) => isJsonValueAtDepth(value, 0, [])),
});

export const saveOverrideSchema = z.object({
  /** The id of the scope that the caller has read. */
  scope: z.string(),
  previous: entrySchema.optional(),
  entry: entrySchema,
});

type Entry = z.infer<typeof entrySchema>;
type Coordinate = Pick<Entry, 'namespace' | 'key'>;
type Entries = Map<string, Entry>;
type SaveResult = { status: 'saved' | 'unavailable' };

interface Scope {
  id: string;
  file: string;
}

interface Deps {
  isNetworkControlSupported: () => boolean;
  getDeploymentEnvironment: () => string;
  getAuthContext: () => AuthRuntimeContextSnapshot | null;
  getUserDataDirectory: () => string;
}

class MirtOverrideConflictError extends CodedError {
  constructor() {
    super('LOCAL_OVERRIDE_CONFLICT');
  }
}

const networkIds = [VZX_DEBUG_SWITCH_COORDINATE, VZX_DEBUG_RULES_COORDINATE].map(idOf);

/**
 * Stores a developer's overrides of remote configuration values, per deployment and account. The network overrides
 * apply at once; all others at the next start or sign-in.
 */
export class LocalOverrideStore {
  readonly #deps: Deps;
  readonly #updates = new KeyedMutex();
  #active: { scopeId: string; entries: Entries } | undefined;
  #revocation = new AbortController();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns where the overrides are stored. Production admits only the network overrides. */
  getScope(network = false): Scope | undefined {
    if (network && !this.#deps.isNetworkControlSupported()) return undefined;
    const environment = this.#deps.getDeploymentEnvironment();
    if (environment === 'production' && !network) return undefined;
    const context = this.#deps.getAuthContext();
    if (!context || context.authRealm === 'premiumIam') return undefined;
    const { authRealm, accountId, orgId, teamId, sessionOrigin } = context;
    const hash = sha256Hex(JSON.stringify([authRealm, accountId, orgId, teamId, sessionOrigin]));
    return {
      id: [environment, hash, context.authContextGeneration, context.identityVersion].join(':'),
      file: path.join(
        this.#deps.getUserDataDirectory(),
        'mirt-overrides',
        environment,
        `${hash}.json`,
      ),
    };
  }

  readLocalMirtOverride(namespace: string, key: string): unknown {
    const coordinate = { namespace, key };
    const scope = this.getScope(isNetworkOverride(coordinate));
    return scope && this.#loadActive(scope).get(idOf(coordinate))?.value;
  }

  /** Returns a signal that aborts when a network override changes. */
  getRevocationSignal(): AbortSignal {
    return this.#revocation.signal;
  }

  /** Throws `LOCAL_OVERRIDE_CONFLICT` if the stored entries are not as the caller saw them. */
  async saveLocalMirtOverride(request: z.infer<typeof saveOverrideSchema>): Promise<SaveResult> {
    const { scope, previous, entry } = request;
    const touchesNetwork = isNetworkOverride(entry) || (previous && isNetworkOverride(previous));
    if (touchesNetwork && !this.#deps.isNetworkControlSupported()) return { status: 'unavailable' };
    const keepsCoordinate = previous !== undefined && idOf(previous) === idOf(entry);
    const replace = (entries: Entries): void => {
      const isStale =
        previous && !isDeepStrictEqual(entries.get(idOf(previous))?.value, previous.value);
      if (isStale || (!keepsCoordinate && entries.has(idOf(entry)))) {
        throw new MirtOverrideConflictError();
      }
      if (previous) entries.delete(idOf(previous));
      entries.set(idOf(entry), entry);
    };
    return this.updateEntries(
      scope,
      replace,
      isNetworkOverride(entry) && (!previous || keepsCoordinate),
    );
  }

  updateEntries(
    scopeId: string,
    mutate: (entries: Entries) => void,
    network: boolean,
  ): Promise<SaveResult> {
    return this.#updates.run('file', async () => {
      const scope = this.getScope(network);
      if (scope?.id !== scopeId) return { status: 'unavailable' };
      const entries = readEntries(scope.file);
      mutate(entries);
      const active = this.#loadActive(scope);
      await mkdir(path.dirname(scope.file), { recursive: true });
      await writeFileAtomic(scope.file, `${JSON.stringify([...entries.values()], null, 2)}\n`);
      if (this.getScope(true)?.id === scopeId) this.#activateNetworkOverrides(active, entries);
      return { status: 'saved' };
    });
  }

  #activateNetworkOverrides(active: Entries, saved: Entries): void {
    const changed = networkIds.filter((id) => !isDeepStrictEqual(active.get(id), saved.get(id)));
    for (const id of changed) {
      const entry = saved.get(id);
      if (entry) active.set(id, entry);
      else active.delete(id);
    }
    if (changed.length === 0) return;
    const revoked = this.#revocation;
    this.#revocation = new AbortController();
    revoked.abort();
  }

  #loadActive({ id, file }: Scope): Entries {
    if (this.#active?.scopeId !== id) this.#active = { scopeId: id, entries: readEntries(file) };
    return this.#active.entries;
  }
}

/** Skips entries that a hand edit has made invalid. */
function readEntries(file: string): Entries {
  const stored = existsSync(file) ? parseJson(readFileSync(file, 'utf8')) : undefined;
  const entries = [stored].flat().flatMap((entry) => entrySchema.safeParse(entry).data ?? []);
  return new Map(entries.map((entry) => [idOf(entry), entry]));
}

function idOf({ namespace, key }: Coordinate): string {
  return JSON.stringify([namespace, key]);
}

function isNetworkOverride(coordinate: Coordinate): boolean {
  return networkIds.includes(idOf(coordinate));
}
