import { and, eq, isNotNull, sql } from 'drizzle-orm';
import { getDatabase } from '#main/lib/data/db/database.ts';
import {
  decodeIdentityConnectorValue,
  encodeIdentityConnectorValue,
  type IdentityEncryptionProvider,
} from '#main/lib/mcp/connectors/connector-encryption.ts';
import { isRecord } from '#shared/json.ts';
import { channelConfigs } from '../../schema.ts';
import type { ChannelConfig } from '../plugins/channel-plugin.ts';

interface CachedConfig {
  identityKey: string;
  revision: number;
  config: ChannelConfig;
}

/** Stores the settings of each identity's channels, encrypted. */
export class IdentityChannelConfigRepository {
  readonly #encryption: IdentityEncryptionProvider;
  /** Decrypting takes long, and every message reads the settings. */
  readonly #cache = new Map<string, CachedConfig>();

  constructor(encryption: IdentityEncryptionProvider) {
    this.#encryption = encryption;
  }

  /** Returns undefined if the channel has no settings. Throws if they cannot be decrypted. */
  read(identityKey: string, channelId: string): Readonly<ChannelConfig> | undefined {
    const row = getDatabase()
      .select()
      .from(channelConfigs)
      .where(isRow(identityKey, channelId))
      .get();
    if (!row?.encryptedConfig) return undefined;
    const { revision, encryptedConfig } = row;
    const cached = this.#cache.get(channelId);
    if (cached?.identityKey === identityKey && cached.revision === revision) return cached.config;
    const owner = { identityKey, key: ownerKey(channelId) };
    const config = decodeIdentityConnectorValue(this.#encryption, owner, encryptedConfig);
    if (!isRecord(config)) return undefined;
    this.#cache.set(channelId, { identityKey, revision, config });
    return config;
  }

  /** Returns the number that increases with every change of the settings, and 0 before the first. */
  getRevision(identityKey: string, channelId: string): number {
    const { revision } = channelConfigs;
    const rows = getDatabase().select({ revision }).from(channelConfigs);
    return rows.where(isRow(identityKey, channelId)).get()?.revision ?? 0;
  }

  /** Returns the channels that have settings, without decrypting them. */
  listChannelIds(identityKey: string): string[] {
    const { channelId, encryptedConfig } = channelConfigs;
    const isStored = and(eq(channelConfigs.identityKey, identityKey), isNotNull(encryptedConfig));
    const rows = getDatabase().select({ channelId }).from(channelConfigs).where(isStored).all();
    return rows.map((row) => row.channelId);
  }

  /** Returns the channels of an earlier version that the user has to connect again. */
  listPendingChannelIds(identityKey: string): string[] {
    const { channelId, migrationPending } = channelConfigs;
    const isPending = and(eq(channelConfigs.identityKey, identityKey), eq(migrationPending, true));
    const rows = getDatabase().select({ channelId }).from(channelConfigs).where(isPending).all();
    return rows.map((row) => row.channelId);
  }

  /** Remembers that the user has to connect the channel again. Settings that are there already are kept. */
  markPending(identityKey: string, channelId: string): void {
    const row = { identityKey, channelId, revision: 0, migrationPending: true };
    getDatabase().insert(channelConfigs).values(row).onConflictDoNothing().run();
  }

  write(identityKey: string, channelId: string, config: ChannelConfig): void {
    const owner = { identityKey, key: ownerKey(channelId) };
    const encryptedConfig = encodeIdentityConnectorValue(this.#encryption, owner, config);
    this.#store(identityKey, channelId, encryptedConfig);
  }

  delete(identityKey: string, channelId: string): void {
    this.#store(identityKey, channelId, null);
  }

  /** Forgets the decrypted settings. */
  clearCache(): void {
    this.#cache.clear();
  }

  #store(identityKey: string, channelId: string, encryptedConfig: Buffer | null): void {
    const values = { encryptedConfig, migrationPending: false, updatedAt: new Date() };
    getDatabase()
      .insert(channelConfigs)
      .values({ identityKey, channelId, revision: 1, ...values })
      .onConflictDoUpdate({
        target: [channelConfigs.identityKey, channelConfigs.channelId],
        set: { ...values, revision: sql`${channelConfigs.revision} + 1` },
      })
      .run();
    this.#cache.delete(channelId);
  }
}

function ownerKey(channelId: string): string {
  return `channel:${channelId}`;
}

function isRow(identityKey: string, channelId: string) {
  const isOwn = eq(channelConfigs.identityKey, identityKey);
  return and(isOwn, eq(channelConfigs.channelId, channelId));
}
