import { isRecord } from '#shared/json.ts';
import {
  type AppSigningKey,
  hasSameMaterial,
  isSigningKeyId,
  parseAppSigningJwks,
} from './signing-keys.ts';

/**
 * What this device knows about a signing-key directory. It only ever learns: the first key of an id stays, and a
 * revocation never ends.
 */
export interface SigningKeyCache {
  readonly version: 2;
  readonly url: string;
  /** When the directory was last fetched. Null means that only packaged keys are known. */
  readonly fetchedAt: number | null;
  /** The directory as last fetched. */
  readonly keys: readonly AppSigningKey[];
  readonly pinnedKeys: readonly AppSigningKey[];
  readonly revokedKids: readonly string[];
  /** Other keys that packaged data has given for a pinned id. They are not trusted. */
  readonly conflictingPins?: readonly AppSigningKey[];
}

export function emptyCache(url: string): SigningKeyCache {
  return { version: 2, url, fetchedAt: null, keys: [], pinnedKeys: [], revokedKids: [] };
}

/** Reads a stored record. Throws if it contradicts itself, because it would then protect nothing. */
export function parseCache(
  raw: unknown,
  url: string,
  keys: readonly AppSigningKey[],
): SigningKeyCache {
  const { version, fetchedAt, revokedKids, pinnedKeys, conflictingPins } = isRecord(raw) ? raw : {};
  const isNever = fetchedAt === null && version === 2;
  const isTime = Number.isSafeInteger(fetchedAt) && Number(fetchedAt) >= 0;
  if (
    (version !== 1 && version !== 2) ||
    !(isNever || isTime) ||
    !Array.isArray(revokedKids) ||
    !revokedKids.every(isSigningKeyId)
  ) {
    throw new Error('Invalid signing key cache metadata');
  }
  const pins = parseAppSigningJwks({ keys: pinnedKeys });
  const conflicts =
    conflictingPins === undefined ? [] : parseAppSigningJwks({ keys: conflictingPins });
  const findPin = (key: AppSigningKey) => pins.find(({ kid }) => kid === key.kid);
  const isBound = (key: AppSigningKey, isSame: boolean): boolean => {
    const pin = findPin(key);
    return pin !== undefined && hasSameMaterial(pin, key) === isSame;
  };
  if (
    (isNever && keys.length > 0) ||
    !keys.every((key) => isBound(key, true)) ||
    !conflicts.every((key) => isBound(key, false))
  ) {
    throw new Error('Invalid signing key cache bindings');
  }
  return {
    version: 2,
    url,
    fetchedAt: isNever ? null : Number(fetchedAt),
    keys,
    pinnedKeys: pins,
    revokedKids,
    ...(conflicts.length > 0 && { conflictingPins: conflicts }),
  };
}

/** Combines what several records know about one directory. The newest one decides about its current keys. */
export function mergeCacheEntries(
  entries: readonly [SigningKeyCache, ...SigningKeyCache[]],
): SigningKeyCache {
  const ageOf = ({ fetchedAt }: SigningKeyCache): number => fetchedAt ?? -1;
  const newestFirst = entries.toSorted((a, b) => ageOf(b) - ageOf(a));
  const pins = new PinnedKeys();
  const revokedKids = new Set<string>();
  for (const { pinnedKeys, conflictingPins = [], keys, revokedKids: revoked } of newestFirst) {
    for (const kid of revoked) revokedKids.add(kid);
    for (const key of [...pinnedKeys, ...conflictingPins]) pins.add(key);
    for (const { kid, status } of [...keys, ...pinnedKeys, ...conflictingPins]) {
      if (status === 'revoked') revokedKids.add(kid);
    }
  }
  const { conflictingPins: _replaced, ...newest } = newestFirst[0]!;
  return { ...newest, ...pins.toRecord(), revokedKids: [...revokedKids].toSorted() };
}

/**
 * Adds a directory to what is known. `fetchedAt` is null for the packaged one. Throws if a fetched directory has
 * another key for a known id: nobody may take over the id of a trusted key.
 */
export function mergeDirectory(
  cache: SigningKeyCache,
  keys: readonly AppSigningKey[],
  fetchedAt: number | null,
): SigningKeyCache {
  const pins = new PinnedKeys(cache);
  const revokedKids = new Set(cache.revokedKids);
  let hasChanged = false;
  for (const key of keys) {
    const result = pins.add(key);
    if (result === 'conflict' && fetchedAt !== null) {
      throw new Error('签名目录改变了同一 kid 的公钥材料。');
    }
    const isNewlyRevoked = key.status === 'revoked' && !revokedKids.has(key.kid);
    if (isNewlyRevoked) revokedKids.add(key.kid);
    hasChanged ||= isNewlyRevoked || pins.hasChanged;
  }
  if (fetchedAt === null && !hasChanged) return cache;
  const { conflictingPins: _replaced, ...known } = cache;
  return {
    ...known,
    ...(fetchedAt !== null && { fetchedAt, keys }),
    ...pins.toRecord(),
    revokedKids: [...revokedKids].toSorted(),
  };
}

/** Keeps the first key of each id, and the first other one that claims the id. */
class PinnedKeys {
  readonly #pins: Map<string, AppSigningKey>;
  readonly #conflicts: Map<string, AppSigningKey>;
  hasChanged = false;

  constructor({
    pinnedKeys = [],
    conflictingPins = [],
  }: Partial<Pick<SigningKeyCache, 'pinnedKeys' | 'conflictingPins'>> = {}) {
    this.#pins = new Map(pinnedKeys.map((key) => [key.kid, key]));
    this.#conflicts = new Map(conflictingPins.map((key) => [key.kid, key]));
  }

  add(key: AppSigningKey): 'pinned' | 'conflict' {
    const pin = this.#pins.get(key.kid);
    if (pin && hasSameMaterial(pin, key)) return 'pinned';
    const target = pin ? this.#conflicts : this.#pins;
    if (!target.has(key.kid)) {
      target.set(key.kid, key);
      this.hasChanged = true;
    }
    return pin ? 'conflict' : 'pinned';
  }

  toRecord(): Pick<SigningKeyCache, 'pinnedKeys' | 'conflictingPins'> {
    const conflictingPins = [...this.#conflicts.values()];
    return {
      pinnedKeys: [...this.#pins.values()],
      ...(conflictingPins.length > 0 && { conflictingPins }),
    };
  }
}
