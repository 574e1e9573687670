import { readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { IdentityMcpConfigPaths } from '#main/lib/data/paths/static-paths.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { ConnectorDocument } from '../connector-document.ts';
import type { ConnectorHead, IdentityConnectorSqliteRepository } from '../connector-repository.ts';
import { pickHarmless } from '../custom-config.ts';
import { groupOf, projectConnectors } from '../identity-projection.ts';
import {
  type DecodedGeneration,
  decodeMcpConfigFiles,
  publishMcpConfigFiles,
  readFileAsync,
} from './generation-files.ts';

interface Deps {
  repository: Pick<IdentityConnectorSqliteRepository, 'head' | 'load' | 'setSourceDigest'>;
  paths: (identityKey: string, generation: string) => IdentityMcpConfigPaths;
}

interface CatalogReading {
  document?: ConnectorDocument;
  error?: unknown;
  /** Returns false once the identity's connectors have changed since the read. */
  isCurrent: () => boolean;
}

/**
 * Publishes each identity's connectors as content-addressed `mcp.json` files. The files are plain text, so they
 * leave out everything that can hold a secret; the encrypted rows remain the complete definition.
 */
export class ConnectorGenerations {
  readonly #deps: Deps;
  readonly #publications = new KeyedMutex<'files'>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Publishes the current connectors unless that is done already, and deletes older generations. */
  publish(scope: LocalIdentityScope): Promise<void> {
    const { repository, paths } = this.#deps;
    const { identityKey } = scope;
    return this.#publications.run('files', async () => {
      assertLocalIdentityScope(scope);
      const document = repository.load(identityKey);
      if (!document?.revision || repository.head(identityKey)?.sourceDigest) return;
      const image = projectConnectors(document.connectors.map(withoutSecrets));
      const digest = await publishMcpConfigFiles(image, (name) => paths(identityKey, name));
      assertLocalIdentityScope(scope);
      // If the connectors have changed meanwhile, that change has queued another publication.
      if (!repository.setSourceDigest(identityKey, document.revision, digest)) return;
      await removeSiblings(path.dirname(paths(identityKey, digest).custom));
    });
  }

  /** Resolves when the queued publications have ended. */
  whenIdle(): Promise<void> {
    return this.#publications.run('files', () => {});
  }

  /** Reads the rows and their generation's files, and starts again if the connectors change meanwhile. */
  async readCatalogAsync(scope: LocalIdentityScope): Promise<CatalogReading> {
    const readHead = () => this.#deps.repository.head(scope.identityKey);
    for (;;) {
      assertLocalIdentityScope(scope);
      const head = readHead();
      const isCurrent = (): boolean => isDeepStrictEqual(readHead(), head);
      const reading = await this.#readCatalog(scope, head).then(
        (document) => ({ document }),
        (error: unknown) => ({ error }),
      );
      assertLocalIdentityScope(scope);
      if (isCurrent()) return { ...reading, isCurrent };
    }
  }

  async #readCatalog(
    scope: LocalIdentityScope,
    head: ConnectorHead | undefined,
  ): Promise<ConnectorDocument | undefined> {
    const { repository, paths } = this.#deps;
    const document = structuredClone(repository.load(scope.identityKey));
    if (!document || !head?.sourceDigest) return document;
    const files = paths(scope.identityKey, head.sourceDigest);
    const [custom, builtin, copyManifest] = await Promise.all(
      [files.custom, files.builtin, files.copyManifest].map((file) =>
        readFileAsync(file, () => assertLocalIdentityScope(scope)),
      ),
    );
    const generation = decodeMcpConfigFiles({ custom, builtin, copyManifest }, head.sourceDigest);
    const connectors = document.connectors.map((record) => mergeDefinition(record, generation));
    return { ...document, connectors };
  }
}

function withoutSecrets(record: ConnectorRecord): ConnectorRecord {
  const { type, command, url, authType, _source, _builtinId } = record.config;
  // Some services put their key into the path of the URL, so only the origin is published.
  const origin = url && new URL(url).origin;
  const config = { type, command, url: origin, authType, _source, _builtinId };
  return { ...record, config: { ...config, ...pickHarmless(record.config) } };
}

/** Files that a claim has copied can hold fields that the record lacks. The record's own fields win. */
function mergeDefinition(record: ConnectorRecord, files: DecodedGeneration): ConnectorRecord {
  const group = groupOf(record);
  const entries = group === 'builtin' ? files.builtin : files.custom[group];
  const { enabled: _enabled, ...published } = entries?.[record.name] ?? {};
  return { ...record, config: { ...published, ...record.config } };
}

async function removeSiblings(generation: string): Promise<void> {
  const parent = path.dirname(generation);
  for (const name of await readdir(parent)) {
    if (name === path.basename(generation) || !/^[a-f0-9]{64}$/.test(name)) continue;
    await rm(path.join(parent, name), { recursive: true, force: true });
  }
}
