import * as z from 'zod';

const texts = z.record(z.string(), z.string());

/** What people set beside the way to a server. */
const common = {
  /** Milliseconds that a call may take without a sign of life. */
  timeout: z.number().positive().optional(),
  /** Only false switches the server off. */
  enabled: z.boolean().optional(),
  autoAuth: z.boolean().optional(),
  /** False: the model always sees all its tools, however many there are of others. */
  lazyLoadable: z.boolean().optional(),
};

/** A server that is a program on this machine and speaks over its standard input and output. */
const programSchema = z.object({
  ...common,
  type: z.literal('stdio').optional(),
  command: z.string().trim().min(1),
  args: z.array(z.string()).optional(),
  env: texts.optional(),
  url: z.undefined().optional(),
});

/** Without a type, the older way ("sse") is tried where the server does not know the newer one. */
const remoteSchema = z.object({
  ...common,
  type: z.enum(['http', 'sse']).optional(),
  url: z.url({ protocol: /^https?$/ }),
  headers: texts.optional(),
  authType: z.enum(['none', 'bearer', 'oauth', 'gateway-oauth', 'dynamic-token']).optional(),
  /** Of the registered provider that has the token. */
  tokenProvider: z.string().optional(),
  /** To ask for when signing in. */
  scope: z.string().optional(),
  command: z.undefined().optional(),
});

/** An MCP server as it stands in an `mcpServers` object. What we do not know of it is left out. */
export const mcpServerConfigSchema = z.union([programSchema, remoteSchema]);

/**
 * What the application notes in a stored configuration; users never set these. Whoever installs a connector
 * adds fields of its own, which are kept.
 */
const managedFields = {
  _displayName: z.string().optional(),
  _displayName_zh: z.string().optional(),
  _displayNameI18n: texts.optional(),
  _displayDescription: z.string().optional(),
  _displayDescription_zh: z.string().optional(),
  _displayDescriptionI18n: texts.optional(),
  _iconUrl: z.string().optional(),
  /** Where it came from; missing for the user's own. */
  _source: z.enum(['market', 'enterprise']).optional(),
  _installSource: z.string().optional(),
  /** The plugin that looks after it, and its connector there. */
  _managedByPlugin: z.string().optional(),
  /** The user has taken its sign-in back. */
  _authResetByUser: z.boolean().optional(),
  /** Tokens that an OAuth server has given. */
  _oauth: z.record(z.string(), z.unknown()).optional(),
  /** What an organisation has put in the place of the same fields outside. */
  v2: z.record(z.string(), z.unknown()).optional(),
};

export const storedServerConfigSchema = z.union([
  z.looseObject({ ...programSchema.shape, ...managedFields }),
  z.looseObject({ ...remoteSchema.shape, ...managedFields }),
]);

export type ProgramServerConfig = z.infer<typeof programSchema>;
export type RemoteServerConfig = z.infer<typeof remoteSchema>;
export type McpServerConfig = z.infer<typeof mcpServerConfigSchema>;
export type StoredServerConfig = z.infer<typeof storedServerConfigSchema>;

/** Null stands for the stored value, which pages never see. */
const keptTexts = z.record(z.string(), z.string().nullable());

/** A changed configuration, as a page gives it that was never shown the secrets in the old one. */
export const serverConfigEditSchema = z.union([
  programSchema.extend({ env: keptTexts.optional() }),
  remoteSchema.extend({ url: remoteSchema.shape.url.optional(), headers: keptTexts.optional() }),
]);

export type ServerConfigEdit = z.infer<typeof serverConfigEditSchema>;
