import type { MessagePart } from '#shared/messages/parts.ts';

/** Lists the surrogates (placeholders for secrets) that occur in a message. Empty if there are none. */
export interface ProtectionMetadata {
  sensitiveProtection?: { identityHash: string; surrogates: string[] };
}

/** What the projector needs from the vault of sensitive credentials. */
export interface ProjectionVault {
  /** Returns a key that changes whenever the conversation's secrets do, or undefined if results must not be cached. */
  projectionMetadataCacheKey(subChatId: string): string | undefined;
  /** Scans the parts. The known surrogates stay in the result. */
  projectionMetadata(
    parts: readonly MessagePart[],
    subChatId: string,
    knownSurrogates: readonly string[],
  ): ProtectionMetadata;
}

/** Computes the protection metadata of a growing message, scanning each finished part only once. */
export class ProtectionScanner {
  readonly #vault: ProjectionVault;
  readonly #subChatId: string;
  #cache: { key: string; partCount: number; metadata: ProtectionMetadata } | undefined;

  constructor(vault: ProjectionVault, subChatId: string) {
    this.#vault = vault;
    this.#subChatId = subChatId;
  }

  scanAll(parts: readonly MessagePart[]): ProtectionMetadata {
    this.#cache = undefined;
    return this.#scan(parts, {});
  }

  /** Reuses the earlier result for the first `stableCount` parts and scans the rest again. */
  scanStreaming(parts: readonly MessagePart[], stableCount: number): ProtectionMetadata {
    const key = this.#vault.projectionMetadataCacheKey(this.#subChatId);
    // A part with its own `toJSON` may serialise differently each time.
    if (key === undefined || parts.some((part) => 'toJSON' in part)) return this.scanAll(parts);
    if (this.#cache?.key !== key || this.#cache.partCount > stableCount) {
      this.#cache = { key, partCount: 0, metadata: {} };
    }
    const cache = this.#cache;
    if (stableCount > cache.partCount) {
      cache.metadata = this.#scan(parts.slice(cache.partCount, stableCount), cache.metadata);
      cache.partCount = stableCount;
    }
    const growing = parts.slice(stableCount);
    return growing.length > 0 ? this.#scan(growing, cache.metadata) : cache.metadata;
  }

  #scan(parts: readonly MessagePart[], known: ProtectionMetadata): ProtectionMetadata {
    const surrogates = known.sensitiveProtection?.surrogates ?? [];
    return this.#vault.projectionMetadata(parts, this.#subChatId, surrogates);
  }
}
