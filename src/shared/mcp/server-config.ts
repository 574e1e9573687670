import { z } from 'zod';

const texts = z.record(z.string(), z.string());
const common = {
  /** Milliseconds that a call may take without a sign of life. */
  timeout: z.number().positive().optional(),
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
  command: z.undefined().optional(),
});

/** An MCP server as it stands in an `mcpServers` object. What we do not know of it is left out. */
export const mcpServerConfigSchema = z.union([programSchema, remoteSchema]);

export type ProgramServerConfig = z.infer<typeof programSchema>;
export type RemoteServerConfig = z.infer<typeof remoteSchema>;
export type McpServerConfig = z.infer<typeof mcpServerConfigSchema>;

/** Null stands for the stored value, which pages never see. */
const keptTexts = z.record(z.string(), z.string().nullable());

/** A changed configuration, as a page gives it that was never shown the secrets in the old one. */
export const serverConfigEditSchema = z.union([
  programSchema.extend({ env: keptTexts.optional() }),
  remoteSchema.extend({ url: remoteSchema.shape.url.optional(), headers: keptTexts.optional() }),
]);

export type ServerConfigEdit = z.infer<typeof serverConfigEditSchema>;
