import { and, eq } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { Secrets } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { KeptText } from '#shared/chats/kept-texts.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getDatabase, prepared } from '../db/database.ts';
import { checkSubChatIdentityAccess, identityTransaction } from '../ownership.ts';
import { keptTexts } from './schema.ts';

interface Deps {
  secrets: Pick<Secrets, 'encrypt' | 'decrypt'>;
  log: CategoryLogger;
}

interface KeptTextsChange {
  identityKey: string;
  texts: readonly KeptText[];
  /** The document that made the change. */
  writerId: string | undefined;
}

/** Keeps what the user has typed, encrypted and separately for each identity, until it is sent or saved. */
export class KeptTexts {
  readonly #deps: Deps;
  readonly #changed = new Emitter<KeptTextsChange>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly onChanged = this.#changed.on;

  /** Returns the identity's texts. Those that cannot be decrypted are left out. */
  list(): KeptText[] {
    const { secrets, log } = this.#deps;
    const rows = getDatabase()
      .select({ name: keptTexts.name, encryptedValue: keptTexts.encryptedValue })
      .from(keptTexts)
      .where(eq(keptTexts.identityKey, requireChatIdentityScope().identityKey))
      .all();
    return rows.flatMap(({ name, encryptedValue }) => {
      try {
        return [{ name, value: secrets.decrypt(encryptedValue) }];
      } catch (error) {
        log.warn('Failed to decrypt a kept text', { error: errorMessage(error) });
        return [];
      }
    });
  }

  /** Stores or removes texts. Those of a conversation that has been deleted meanwhile are dropped. */
  save(texts: readonly KeptText[], writerId?: string): void {
    const { identityKey } = identityTransaction((scope) => {
      for (const text of texts) this.#save(text, scope.identityKey);
      return scope;
    });
    this.#changed.emit({ identityKey, texts, writerId });
  }

  #save({ name, value, subChatId }: KeptText, identityKey: string): void {
    if (value === null) return removeKeptText(name);
    if (subChatId !== undefined && !checkSubChatIdentityAccess(subChatId)) return;
    const encryptedValue = Buffer.from(this.#deps.secrets.encrypt(value));
    getDatabase()
      .insert(keptTexts)
      .values({ identityKey, name, subChatId, encryptedValue })
      .onConflictDoUpdate({
        target: [keptTexts.identityKey, keptTexts.name],
        set: { encryptedValue, updatedAt: new Date() },
      })
      .run();
  }
}

/** Returns whether the identity has a text of that name. */
export function hasKeptText(name: string): boolean {
  const { identityKey } = requireChatIdentityScope();
  const found = prepared(
    'SELECT 1 FROM kept_texts WHERE identity_key = $identityKey AND name = $name',
  ).get({ identityKey, name });
  return found !== undefined;
}

export function removeKeptText(name: string): void {
  const { identityKey } = requireChatIdentityScope();
  const isNamed = and(eq(keptTexts.identityKey, identityKey), eq(keptTexts.name, name));
  getDatabase().delete(keptTexts).where(isNamed).run();
}
