import { and, eq } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { Secrets } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { joinKeptTexts, type KeptText } from '#shared/chats/kept-texts.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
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

/** Comes before the name of a text that was replaced while its key was unavailable. A time makes the name unique. */
const heldPrefix = 'held:';
const heldName = /^held:\d+:(.+)$/s;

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
    const texts = new Map<string, string>();
    for (const { name, encryptedValue } of listRows()) {
      try {
        texts.set(name, secrets.decrypt(encryptedValue));
      } catch (error) {
        log.warn('Failed to decrypt a kept text', { error: errorMessage(error) });
      }
    }
    this.#giveBackHeld(texts);
    return Array.from(texts, ([name, value]) => ({ name, value }));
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
    this.#holdUnreadable(name);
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

  /** The page does not know a text whose keyring is locked, so what it stores now is no new version of that text. */
  #holdUnreadable(name: string): void {
    const [row] = listRows(name);
    if (!row) return;
    try {
      this.#deps.secrets.decrypt(row.encryptedValue);
    } catch (error) {
      if (hasErrorCode(error, 'SECRET_KEY_UNAVAILABLE')) {
        renameKeptText(name, `${heldPrefix}${Date.now()}:${name}`);
      }
    }
  }

  /** Puts the texts that were held and can be read again before those that were typed since. */
  #giveBackHeld(texts: Map<string, string>): void {
    const held = [...texts.keys()].filter((name) => heldName.test(name));
    // The latest first, because each goes before what is there.
    for (const key of held.toSorted().toReversed()) {
      const name = heldName.exec(key)![1]!;
      const earlier = texts.get(key)!;
      texts.delete(key);
      const later = texts.get(name);
      // The later text may still be waiting for its own key.
      if (later === undefined && listRows(name).length > 0) continue;
      const value = later === undefined ? earlier : joinKeptTexts(earlier, later);
      identityTransaction(() => {
        removeKeptText(name);
        renameKeptText(key, name);
        this.save([{ name, value }]);
      });
      texts.set(name, value);
    }
  }
}

function listRows(name?: string) {
  const { identityKey } = requireChatIdentityScope();
  const isNamed = name === undefined ? undefined : eq(keptTexts.name, name);
  return getDatabase()
    .select({ name: keptTexts.name, encryptedValue: keptTexts.encryptedValue })
    .from(keptTexts)
    .where(and(eq(keptTexts.identityKey, identityKey), isNamed))
    .all();
}

function renameKeptText(from: string, to: string): void {
  const { identityKey } = requireChatIdentityScope();
  const isNamed = and(eq(keptTexts.identityKey, identityKey), eq(keptTexts.name, from));
  getDatabase().update(keptTexts).set({ name: to }).where(isNamed).run();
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
