import { createHash } from 'node:crypto';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { featureOrigins } from '#shared/profile/origins.ts';
import type { HostedApplication } from '../../gateway/model-texts.ts';
import { MCP_GATEWAY_BASE_URL_ENV_VAR } from '../definitions/gateway-urls.ts';
import { acgProfileId, composioAdapterHandler } from '../definitions/profiles.ts';

type Environment = Readonly<Record<string, string | undefined>>;

/** An application of the hosted provider that the user has installed. */
export interface ComposioInstall {
  installId: string;
  /** The connector's id at the hub. */
  connectorId: string;
  toolkitSlug: string;
  enabled: boolean;
  displayName: string;
  description?: string;
  connectionStatus?: string;
}

interface Deps {
  environment: () => Environment;
  /** Returns what identifies the signed-in account to the hosted provider, or undefined if nobody is signed in. */
  identityParts: () => readonly string[] | undefined;
  /** Called after each change of the enabled applications. */
  onConfigurationChanged: () => void;
  log: Pick<CategoryLogger, 'warn'>;
}

/** Its fixed path at the product's connector gateway. */
export const composioMcpPath = '/connectors/composio/mcp';

const urlNamespace = Buffer.from('6ba7b8119dad11d180b400c04fd430c8', 'hex');

/** Holds the installed applications of the hosted provider and derives the runtime connector's configuration. */
export class ComposioRuntime {
  readonly #deps: Deps;
  #installs = new Map<string, ComposioInstall>();
  #revision = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  isSupported(): boolean {
    return resolveGatewayUrl(this.#deps.environment(), this.#deps.log) !== undefined;
  }

  /** Returns a number that grows with each change of the installs. */
  captureRevision(): number {
    return this.#revision;
  }

  /** Replaces all installs. Returns false, and changes nothing, if another change came first. */
  replaceInstalls(
    installs: readonly ComposioInstall[],
    { expectedRevision }: { expectedRevision: number },
  ): boolean {
    if (expectedRevision !== this.#revision) return false;
    this.#change(new Map(installs.map((install) => [install.installId, install])));
    return true;
  }

  upsertInstall(install: ComposioInstall): void {
    this.#change(new Map(this.#installs).set(install.installId, install));
  }

  getInstall(installId: string): ComposioInstall | undefined {
    return this.#installs.get(installId);
  }

  removeInstall(installId: string): void {
    const installs = new Map(this.#installs);
    if (installs.delete(installId)) this.#change(installs);
  }

  /** Returns the enabled applications as the model sees them. */
  listApplications(): HostedApplication[] {
    return this.#listEnabled().map(
      ({ toolkitSlug, displayName, description, connectionStatus }) => ({
        id: toolkitSlug,
        displayName,
        description,
        status: connectionStatus,
      }),
    );
  }

  /** Returns undefined while no application is enabled or the provider cannot be reached. */
  getConfiguration(): { config: StoredServerConfig } | undefined {
    const enabled = this.#listEnabled();
    const parts = this.#deps.identityParts();
    if (enabled.length === 0 || !parts) return undefined;
    const url = resolveGatewayUrl(this.#deps.environment(), this.#deps.log);
    if (!url) return undefined;
    const toolkits = enabled.map(({ toolkitSlug }) => toolkitSlug).toSorted();
    const config: StoredServerConfig = {
      type: 'http',
      url,
      headers: {
        'X-Composio-User-Id': composioIdentityUuid(parts),
        'X-Composio-Toolkits': toolkits.join(','),
      },
      authType: 'gateway-oauth',
      gatewayProfile: acgProfileId,
      gatewayAdapterHandler: composioAdapterHandler,
      gatewayRequireProviderToken: false,
      _displayName: 'Composio',
      _source: 'market',
    };
    return { config };
  }

  /** Forgets all installs, for example because the user has signed out. */
  reset({ refreshConfigurations }: { refreshConfigurations: boolean }): void {
    this.#installs = new Map();
    this.#revision++;
    if (refreshConfigurations) this.#deps.onConfigurationChanged();
  }

  #listEnabled(): ComposioInstall[] {
    return [...this.#installs.values()].filter(({ enabled }) => enabled);
  }

  #change(installs: Map<string, ComposioInstall>): void {
    const before = JSON.stringify(this.getConfiguration());
    this.#installs = installs;
    this.#revision++;
    if (JSON.stringify(this.getConfiguration()) !== before) this.#deps.onConfigurationChanged();
  }
}

/** Returns the hosted provider's address at the connector gateway, or undefined if the configured one is unsafe. */
export function resolveGatewayUrl(
  environment: Environment,
  log: Pick<CategoryLogger, 'warn'>,
): string | undefined {
  const configured = environment[MCP_GATEWAY_BASE_URL_ENV_VAR]?.trim();
  try {
    const { protocol, username, password, port, origin } = new URL(
      configured || featureOrigins.mcp,
    );
    if (protocol !== 'https:' || username || password || port) {
      throw new Error('gateway origin must be credential-free https without an explicit port');
    }
    return origin + composioMcpPath;
  } catch (error) {
    log.warn('Composio MCP runtime disabled: invalid gateway base URL', {
      isConfigured: Boolean(configured),
      error: errorMessage(error),
    });
    return undefined;
  }
}

/** Returns the same user id for the same parts on every computer, as a name-based UUID. */
export function composioIdentityUuid(parts: readonly unknown[]): string {
  const name = JSON.stringify(['nuvikwork:composio:desktop:v1', ...parts]);
  const bytes = createHash('sha1').update(urlNamespace).update(name).digest().subarray(0, 16);
  bytes[6] = (bytes[6]! & 0x0f) | 0x50;
  bytes[8] = (bytes[8]! & 0x3f) | 0x80;
  const hex = bytes.toString('hex');
  return hex.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5');
}
