import { and, eq } from 'drizzle-orm';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import {
  decodeIdentityConnectorValue,
  encodeIdentityConnectorValue,
  type IdentityEncryptionProvider,
} from '#main/lib/mcp/connectors/connector-encryption.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { channelPairings, channelStates, pendingPairings } from '../../schema.ts';
import type { ChannelStateStore } from '../plugins/channel-plugin.ts';

interface Deps {
  encryption: IdentityEncryptionProvider;
  log: CategoryLogger;
}

/** Keeps what the channels of each identity remember between starts, encrypted. */
export class ChannelStateRepository {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the channel's store. Its operations throw once the scope that `getScope` returns has ended. */
  open(channelId: string, getScope: () => LocalIdentityScope): ChannelStateStore {
    const enter = (key: string) => {
      const scope = getScope();
      assertLocalIdentityScope(scope);
      const { identityKey } = scope;
      return { identityKey, owner: { identityKey, key: `channel-state:${channelId}:${key}` } };
    };
    const row = (identityKey: string, key: string) => {
      const isOwn = eq(channelStates.identityKey, identityKey);
      return and(isOwn, eq(channelStates.channelId, channelId), eq(channelStates.key, key));
    };
    const { encryption, log } = this.#deps;
    return {
      get(key) {
        const { identityKey, owner } = enter(key);
        const stored = getDatabase()
          .select()
          .from(channelStates)
          .where(row(identityKey, key))
          .get();
        if (!stored) return undefined;
        try {
          return decodeIdentityConnectorValue(encryption, owner, stored.encryptedValue);
        } catch (error) {
          log.warn('Failed to read the state of a channel', {
            channelId,
            key,
            error: errorMessage(error),
          });
          return undefined;
        }
      },
      set(key, value) {
        const { identityKey, owner } = enter(key);
        const encryptedValue = encodeIdentityConnectorValue(encryption, owner, value);
        const values = { encryptedValue, updatedAt: new Date() };
        getDatabase()
          .insert(channelStates)
          .values({ identityKey, channelId, key, ...values })
          .onConflictDoUpdate({
            target: [channelStates.identityKey, channelStates.channelId, channelStates.key],
            set: values,
          })
          .run();
      },
      delete(key) {
        const { identityKey } = enter(key);
        getDatabase().delete(channelStates).where(row(identityKey, key)).run();
      },
    };
  }

  /** Removes everything that the channel has stored for the identity, also who may write to the agent. */
  clear(identityKey: string, channelId: string): void {
    for (const table of [channelStates, channelPairings, pendingPairings]) {
      const isOwn = and(eq(table.identityKey, identityKey), eq(table.channelId, channelId));
      getDatabase().delete(table).where(isOwn).run();
    }
  }
}
