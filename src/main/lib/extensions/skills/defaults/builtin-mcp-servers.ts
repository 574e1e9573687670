import { isRecord, type JsonValue } from '#shared/json.ts';
import type { BuiltinDefaults } from './defaults-state.ts';

export interface BuiltinMcpServer {
  id: string;
  defaultEnabled: boolean;
  /** The server's entry, in which placeholders stand for the parameters. */
  defaultConfig: Record<string, JsonValue>;
  parameters?: readonly { key: string; required?: boolean }[];
  iconUrl?: string;
  name?: string;
  description?: string;
}

/** The values that the user has given a builtin server. */
interface BuiltinServerSettings {
  _parameters?: Record<string, string>;
  timeout?: number;
}

interface BuiltinServerAuth {
  accessToken?: string;
  [field: string]: unknown;
}

interface Deps {
  servers: readonly BuiltinMcpServer[];
  readState: () => Pick<BuiltinDefaults, 'enabledBuiltinMcpServers'>;
  readSettings: (id: string) => BuiltinServerSettings | undefined;
  readAuth: (id: string) => BuiltinServerAuth | undefined;
  renderTemplate: (
    template: Record<string, JsonValue>,
    values: Readonly<Record<string, string>>,
    parameters: readonly { key: string; required?: boolean }[],
  ) => Record<string, JsonValue>;
  findIcon: (id: string) => string | undefined;
}

export type BuiltinMcpServerStatus = BuiltinMcpServer & {
  enabled: boolean;
  currentParameters: Record<string, string>;
  currentTimeout: number | undefined;
  hasRequiredParameters: boolean;
  hasAuthToken: boolean;
};

/** Enables the new servers that are on by default, and returns the ids of all new ones. */
export function enableBuiltinMcpServers(
  state: BuiltinDefaults,
  servers: readonly BuiltinMcpServer[],
): string[] {
  const added = servers.filter(({ id }) => !state.initializedBuiltinMcpServers.includes(id));
  for (const { id, defaultEnabled } of added) {
    if (defaultEnabled && !state.enabledBuiltinMcpServers.includes(id)) {
      state.enabledBuiltinMcpServers.push(id);
    }
  }
  return added.map(({ id }) => id);
}

/** Describes the connectors that ship with the application to the connector service. */
export class BuiltinMcpServers {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the entries of the enabled servers by id, with the user's values filled in. */
  getEnabledBuiltinMcpServersSync(): Record<string, Record<string, unknown>> {
    const { servers, readState, readSettings, readAuth, renderTemplate } = this.#deps;
    const { enabledBuiltinMcpServers } = readState();
    const enabled = servers.filter(({ id }) => enabledBuiltinMcpServers.includes(id));
    return Object.fromEntries(
      enabled.map(({ id, defaultConfig, parameters = [] }) => {
        const { _parameters = {}, timeout = 0 } = readSettings(id) ?? {};
        const config = renderTemplate(defaultConfig, _parameters, parameters);
        const auth = readAuth(id);
        const headers = isRecord(config.headers) ? config.headers : {};
        return [
          id,
          {
            ...config,
            _builtinId: id,
            _parameters,
            ...(timeout > 0 && { timeout }),
            ...(auth?.accessToken && {
              headers: { ...headers, Authorization: `Bearer ${auth.accessToken}` },
              _oauth: auth,
            }),
          },
        ];
      }),
    );
  }

  getBuiltinMcpServersWithStatus(): BuiltinMcpServerStatus[] {
    const { servers, readState, readSettings, readAuth, findIcon } = this.#deps;
    const { enabledBuiltinMcpServers } = readState();
    return servers.map((server) => {
      const { id, parameters = [], iconUrl = findIcon(id) } = server;
      const { _parameters = {}, timeout } = readSettings(id) ?? {};
      return {
        ...server,
        iconUrl,
        enabled: enabledBuiltinMcpServers.includes(id),
        currentParameters: _parameters,
        currentTimeout: timeout,
        hasRequiredParameters: parameters.every(
          ({ key, required }) => !required || Boolean(_parameters[key]?.trim()),
        ),
        hasAuthToken: Boolean(readAuth(id)?.accessToken),
      };
    });
  }
}
