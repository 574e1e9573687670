import type { CustomMcpConfig } from './config-merge.ts';
import type { IdentityConnectorConfigStore } from './connector-store.ts';
import {
  commitSharedCustomConfig,
  readSharedCustomConfig,
  readSharedCustomConfigSync,
} from './files/shared-custom-file.ts';
import { readIdentityMcpConfig, writeIdentityMcpConfig } from './identity-projection.ts';

interface Deps {
  store: IdentityConnectorConfigStore;
  /** The one custom file of an installation whose accounts share their connectors. */
  sharedFile: string | undefined;
  notifyConnectorConfigChanged: () => void;
}

/** Reads and edits the custom connectors as an `mcp.json` document, wherever they are kept. */
export class CustomMcpConfigAccess {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async readCustomMcpConfig({ strict = false } = {}): Promise<CustomMcpConfig> {
    const { store, sharedFile } = this.#deps;
    if (sharedFile) return readSharedCustomConfig(sharedFile, strict);
    return readIdentityMcpConfig(store, 'custom');
  }

  readCustomMcpConfigSync({ strict = false } = {}): CustomMcpConfig {
    const { store, sharedFile } = this.#deps;
    if (sharedFile) return readSharedCustomConfigSync(sharedFile, strict);
    return readIdentityMcpConfig(store, 'custom');
  }

  /**
   * Stores the edits made since `document` was read. Throws `MCP_CONFIG_REVISION_STALE`, and stores nothing, if
   * somebody else has changed the same connector meanwhile.
   */
  async writeCustomMcpConfig(
    document: CustomMcpConfig,
    assertCurrent = (): void => {},
  ): Promise<void> {
    const { store, sharedFile, notifyConnectorConfigChanged } = this.#deps;
    assertCurrent();
    if (sharedFile) commitSharedCustomConfig(sharedFile, document, assertCurrent);
    else writeIdentityMcpConfig(store, document, assertCurrent);
    notifyConnectorConfigChanged();
  }
}
