import * as z from 'zod';
import { marketParameterSchema } from '#shared/mcp/market.ts';

const text = z.string().min(1);

const apiKeySchema = z.strictObject({
  label: text,
  labelZh: text,
  help: text,
  helpZh: text,
  header: text,
  prefix: z.string().optional(),
});

/** One entry of `connectors.json`. */
const listedConnectorSchema = z.strictObject({
  /** The name under which the connector is installed. */
  key: z.string().regex(/^[a-z\d][a-z\d-]*$/),
  name: text,
  nameZh: text.optional(),
  description: text,
  descriptionZh: text,
  category: text,
  /** The company behind it, unless the name tells already. */
  provider: text.optional(),
  homepage: z.url({ protocol: /^https$/ }),
  /** How the user signs in. Programs take their keys as parameters. */
  auth: z.enum(['none', 'oauth', 'key']),
  server: z.union([
    z.strictObject({
      protocol: z.enum(['http', 'sse']),
      url: z.url({ protocol: /^https$/ }),
    }),
    z.strictObject({
      command: text,
      args: z.array(z.string()),
      env: z.record(z.string(), z.string()).optional(),
    }),
    /** A command-line tool of this name in `resources/market/tools`. */
    z.strictObject({ tool: text }),
  ]),
  apiKey: apiKeySchema.optional(),
  parameters: z.array(marketParameterSchema).optional(),
});

export const connectorListSchema = z.strictObject({
  categories: z.array(z.strictObject({ code: text, name: text, nameZh: text })),
  connectors: z.array(listedConnectorSchema),
});

export type ConnectorList = z.infer<typeof connectorListSchema>;
export type ListedConnector = z.infer<typeof listedConnectorSchema>;
