import path from 'node:path';
import { getShell } from '#main/lib/desktop/shell.ts';
import {
  type ClaimedConnectorStore,
  createClaimedConnector,
  createClaimedConnectorStore,
  type SharedConnectorEntry,
} from '#main/lib/mcp/connector-service/claimed-connectors.ts';
import { configBuckets, type CustomMcpConfig } from '#main/lib/mcp/connectors/config-merge.ts';
import { createIdentityEncryptionProvider } from '#main/lib/mcp/connectors/connector-encryption.ts';
import { readSharedCustomConfig } from '#main/lib/mcp/connectors/files/shared-custom-file.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorName } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import {
  type ConnectorPreferences,
  connectorPreferencesSchema,
  type ConnectorRecord,
} from '#shared/mcp/connector.ts';
import { combineComponents } from '../combine-components.ts';
import type { ClaimComponent, IdentityClaim, OpenClaimComponent } from '../component.ts';
import { openOptionalFolders } from '../folders/claimed-folder.ts';
import { readOldSettings } from '../old-settings.ts';
import { createSealedDigest } from '../sealed-digest.ts';
import { readOldTokens } from './old-tokens.ts';

const log = createCategoryLogger('Claims');
const preferencesKey = 'preferences';

/** Copies the user's connectors with their sign-ins, and the account of the workspace's command-line tool. */
export const openConnectorsComponent: OpenClaimComponent = async (claim) => {
  if (!claim.isClaimant) return null;
  const workspaceTool = await openWorkspaceTool(claim);
  // It was on unless the user had switched it off.
  const defaults = workspaceTool ? { kpwEnabled: true } : {};
  const isFirst = !claim.wasClaimed('connectors', preferencesKey);
  const preferences = isFirst ? { ...defaults, ...readPreferences(claim) } : {};
  const parts = [workspaceTool, await openConnectors(claim, preferences)];
  const opened = parts.filter((part) => part !== null);
  return opened.length > 0 ? combineComponents(opened) : null;
};

async function openConnectors(
  claim: IdentityClaim,
  preferences: Partial<ConnectorPreferences>,
): Promise<ClaimComponent | null> {
  const { identityKey } = claim;
  const encryption = createIdentityEncryptionProvider(() => getShell().secrets);
  const entries = listEntries(await readConnectorFile(claim));
  const records = entries
    .flatMap((entry) => createRecord(entry, identityKey) ?? [])
    // They come once, and to one account.
    .filter(({ name }) => !claim.wasClaimed('connectors', toSourceKey(name)));
  const hasPreferences = Object.keys(preferences).length > 0;
  if (records.length === 0 && !hasPreferences) return null;
  const tokens = await readOldTokens(claim, encryption);
  const digest = createSealedDigest();
  const toItem = ({ name, config }: ConnectorRecord) => ({
    sourceKey: toSourceKey(name),
    digest: digest(config),
  });
  const shared = hasPreferences ? [{ sourceKey: preferencesKey, digest: digest(preferences) }] : [];
  return {
    items: [...shared, ...records.map(toItem)],
    copiedBytes: 0,
    prepare: async () => claim.advance(shared.length + records.length),
    verify: async () => [],
    commit() {
      const store: ClaimedConnectorStore = createClaimedConnectorStore();
      const stored = store.add(identityKey, { records, preferences, tokens });
      const byId = new Map(stored.map((record) => [record.connectorId, record]));
      // Connectors whose names are taken keep the identity's own configuration.
      return [
        ...shared,
        ...records.map((record) => toItem(byId.get(record.connectorId) ?? record)),
      ];
    },
  };
}

const toSourceKey = (name: string): string => `connectors/${name}`;

function createRecord(
  entry: SharedConnectorEntry,
  identityKey: string,
): ConnectorRecord | undefined {
  try {
    return createClaimedConnector(entry, identityKey);
  } catch (error) {
    log.warn('Leaving out a connector that cannot be used here', {
      name: entry.name,
      error: errorName(error),
    });
    return undefined;
  }
}

async function readConnectorFile({ source }: IdentityClaim): Promise<CustomMcpConfig> {
  const { custom } = PathManager.sharedMcpConfigPaths(source.roots);
  try {
    return await readSharedCustomConfig(custom, true);
  } catch (error) {
    // The message of a parser can quote the file, and with it a password.
    log.warn('Leaving out the connectors, whose file cannot be read', { error: errorName(error) });
    return {};
  }
}

function listEntries(config: CustomMcpConfig): SharedConnectorEntry[] {
  return configBuckets.flatMap((bucket) =>
    Object.entries(config[bucket] ?? {}).map(([name, definition]) => ({
      name,
      definition,
      ...(bucket === 'cliConnectors' && { configBucket: bucket }),
    })),
  );
}

/** Earlier versions kept these among the other settings. Invalid ones have their defaults. */
function readPreferences({ source }: IdentityClaim): Partial<ConnectorPreferences> {
  const keys = connectorPreferencesSchema.keyof().options;
  const stored = readOldSettings(source.database, keys).map(({ key, value }) => {
    const parsed = connectorPreferencesSchema.safeParse({ [key]: parseJson(value) });
    return [key, parsed.data?.[key as keyof ConnectorPreferences]] as const;
  });
  return Object.fromEntries(stored.filter(([, value]) => value !== undefined));
}

/** The tool encrypts its own sign-in. */
async function openWorkspaceTool(claim: IdentityClaim): Promise<ClaimComponent | null> {
  const name = 'kpw';
  const target = claim.directory(name);
  for (const place of [name, path.join('connectors', name)]) {
    const source = PathManager.sharedSdkResourceDirectory(claim.source.roots.sdkRoot, place);
    const folder = { sourceKey: name, source, target };
    const opened = await openOptionalFolders(claim, 'connectors', [folder]);
    if (opened) return opened;
  }
  return null;
}
