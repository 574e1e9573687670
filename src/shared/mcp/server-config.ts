import * as z from 'zod';

const texts = z.record(z.string(), z.string());
const anyObject = z.record(z.string(), z.unknown());
const executionMode = z.enum(['managed_mcp_proxy', 'managed_http_proxy']).optional();
const executionContract = z
  .looseObject({ executionMode, execution_mode: executionMode })
  .optional();

/** The options that local and remote servers share. */
const common = {
  /** The number of milliseconds that a call may run without reporting progress. */
  timeout: z.number().positive().optional(),
  /** Only false switches the server off. */
  enabled: z.boolean().optional(),
  autoAuth: z.boolean().optional(),
  /** If false, the server's tools are always listed in full. */
  lazyLoadable: z.boolean().optional(),
  /** Set for a connector that runs as a managed command-line tool. Catalogues use both spellings. */
  cli: z.looseObject({ executionContract, execution_contract: executionContract }).optional(),
};

const authFields = {
  authType: z.enum(['none', 'bearer', 'oauth', 'gateway-oauth', 'dynamic-token']).optional(),
  /** The name of the registered provider that supplies the token. */
  tokenProvider: z.string().optional(),
  /** The OAuth scope to request. */
  scope: z.union([z.string(), z.array(z.string())]).optional(),
  /** A pre-registered client, which makes dynamic registration unnecessary. */
  oauthClientId: z.string().optional(),
  oauthBaseUrl: z.string().optional(),
  /** If true, the OAuth callback is received on a loopback server. */
  useLocalCallback: z.boolean().optional(),
  oauthCallbackHost: z.string().optional(),
  oauthCallbackPath: z.string().optional(),
};

/** The fields of a connector that is served through a provider gateway. */
const gatewayFields = {
  gatewayProfile: z.string().optional(),
  gatewayProtocol: z.enum(['mcp', 'http']).optional(),
  gatewayHttpConfig: anyObject.optional(),
  gatewayUpstreamUrl: z.string().optional(),
  gatewayAdapterHandler: z.string().optional(),
  gatewayAuth: z
    .looseObject({ authorizationUrl: z.string(), tokenUrl: z.string(), clientId: z.string() })
    .partial()
    .optional(),
  gatewayRequireProviderToken: z.boolean().optional(),
  gatewayAllowedMethods: z.array(z.string()).optional(),
};

/** A local program that speaks MCP over standard input and output. */
const programSchema = z.object({
  ...common,
  type: z.literal('stdio').optional(),
  command: z.string().trim().min(1),
  args: z.array(z.string()).optional(),
  env: texts.optional(),
  url: z.undefined().optional(),
});

/** A remote server. Without a type, streamable HTTP is tried first and SSE second. */
const remoteSchema = z.object({
  ...common,
  type: z.enum(['http', 'sse']).optional(),
  url: z.url({ protocol: /^https?$/ }),
  headers: texts.optional(),
  ...authFields,
  ...gatewayFields,
  command: z.undefined().optional(),
});

/** One entry of an `mcpServers` object. Unknown fields are dropped. */
export const mcpServerConfigSchema = z.union([programSchema, remoteSchema]);

const pellumImportSchema = z.object({
  version: z.literal(1),
  mcpId: z.string(),
  sourceOrgId: z.string(),
  source: z.string(),
  authMode: z.literal('managed-sso'),
  importIdentityKey: z.string(),
  importCorpId: z.string(),
});

/**
 * Fields that the application adds to a stored configuration; users never set them. Installers may add further
 * fields, which are kept.
 */
const managedFields = {
  _displayName: z.string().optional(),
  _displayName_zh: z.string().optional(),
  _displayNameI18n: texts.optional(),
  _displayDescription: z.string().optional(),
  _displayDescription_zh: z.string().optional(),
  _displayDescriptionI18n: texts.optional(),
  _iconUrl: z.string().optional(),
  /** The connector's origin. It is absent for connectors that the user added. */
  _source: z.enum(['market', 'enterprise']).optional(),
  _installSource: z.string().optional(),
  /** Names the plugin that manages the connector, and the connector within that plugin. */
  _managedByPlugin: z.string().optional(),
  /** True if the user has signed out of the connector. */
  _authResetByUser: z.boolean().optional(),
  /** Describes an import from the messaging product's AI hub. */
  _tambloPellum: pellumImportSchema.optional(),
  _pellumAuthCleanupPending: z.boolean().optional(),
  /** The steps of a market connector's guided setup. */
  _setup: anyObject.optional(),
  _marketId: z.string().optional(),
  _marketItemId: z.string().optional(),
  _marketResourceId: z.string().optional(),
  _marketParameterDefinitions: z.array(anyObject).optional(),
  _marketDefinitionSource: z.literal('api').optional(),
  _marketCredentialSchema: z.unknown().optional(),
  _marketCredentialMapping: z.unknown().optional(),
  _builtinId: z.string().optional(),
  /** The values of a built-in connector's template parameters. */
  _parameters: texts.optional(),
  _customApiKey: z.unknown().optional(),
  /** The organisation's overrides of the top-level fields. */
  v2: anyObject.optional(),
};

/**
 * A configuration as the store keeps it. Unknown fields are kept. It may have neither a command nor a URL: a
 * guided setup supplies one later, and an in-process connector needs none.
 */
export const storedServerConfigSchema = z
  .looseObject({
    ...programSchema.shape,
    ...remoteSchema.shape,
    ...managedFields,
    type: z.enum(['stdio', 'http', 'sse', 'guided-setup']).optional(),
    command: programSchema.shape.command.optional(),
    url: remoteSchema.shape.url.optional(),
  })
  .refine(({ type, command, url }) => {
    if (command !== undefined && url !== undefined) return false;
    if (type === 'stdio') return command !== undefined;
    return type === 'http' || type === 'sse' ? url !== undefined : true;
  }, 'The transport type, command and URL contradict each other');

/** Returns whether the configuration names a program to start or a URL to connect to. */
export function hasTransport({ command, url }: StoredServerConfig): boolean {
  return command !== undefined || url !== undefined;
}

export type ProgramServerConfig = z.infer<typeof programSchema>;
export type RemoteServerConfig = z.infer<typeof remoteSchema>;
export type McpServerConfig = z.infer<typeof mcpServerConfigSchema>;
export type StoredServerConfig = z.infer<typeof storedServerConfigSchema>;

/** Null keeps the stored value, which pages never see. */
const keptTexts = z.record(z.string(), z.string().nullable());

/** How a connector is shown, and which page has installed it. */
const displayFields = {
  _displayName: managedFields._displayName,
  _displayName_zh: managedFields._displayName_zh,
  _displayNameI18n: managedFields._displayNameI18n,
  _displayDescription: managedFields._displayDescription,
  _displayDescription_zh: managedFields._displayDescription_zh,
  _displayDescriptionI18n: managedFields._displayDescriptionI18n,
  _iconUrl: managedFields._iconUrl,
  _installSource: managedFields._installSource,
};

/** An edited configuration from a page, which does not know the stored secrets. */
export const serverConfigEditSchema = z.union([
  programSchema.extend({
    ...displayFields,
    /** Without a value, only the same program keeps the stored arguments. Null keeps them for another one too. */
    args: programSchema.shape.args.nullable(),
    env: keptTexts.optional(),
  }),
  remoteSchema.extend({
    ...displayFields,
    url: remoteSchema.shape.url.optional(),
    headers: keptTexts.optional(),
  }),
]);

export type ServerConfigEdit = z.infer<typeof serverConfigEditSchema>;
