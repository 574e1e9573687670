import type { MessageStatus } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

/** Which stand-ins for secrets occur in a message, so that a reader knows what it may show. */
export interface ProtectionMetadata {
  sensitiveProtection?: { identityHash: string; surrogates: string[] };
}

export interface SensitiveVault {
  /** Changes with the secrets that the vault knows of the sub-chat; undefined when it knows none. */
  projectionMetadataCacheKey(subChatId: string): string | undefined;
  projectionMetadata(
    parts: readonly MessagePart[],
    subChatId: string,
    knownSurrogates: readonly string[],
  ): ProtectionMetadata;
}

/** While a message grows, only the parts that are new since the last time are searched. */
export class ProtectionScanner {
  readonly #vault: SensitiveVault;
  readonly #subChatId: string;
  #key: string | undefined;
  #searched = new WeakSet<MessagePart>();
  #metadata: ProtectionMetadata = {};

  constructor(vault: SensitiveVault, subChatId: string) {
    this.#vault = vault;
    this.#subChatId = subChatId;
  }

  getProtectionMetadata(parts: readonly MessagePart[], status: MessageStatus): ProtectionMetadata {
    const key = this.#vault.projectionMetadataCacheKey(this.#subChatId);
    if (key !== this.#key) {
      this.#key = key;
      this.#searched = new WeakSet();
      this.#metadata = {};
    }
    if (key === undefined || status !== 'streaming') {
      return this.#vault.projectionMetadata(parts, this.#subChatId, []);
    }
    const fresh = parts.filter((part) => !this.#searched.has(part));
    if (fresh.length > 0) {
      const known = this.#metadata.sensitiveProtection?.surrogates ?? [];
      this.#metadata = this.#vault.projectionMetadata(fresh, this.#subChatId, known);
      for (const part of fresh) this.#searched.add(part);
    }
    return this.#metadata;
  }
}
