import * as z from 'zod';

const httpsUrl = z.url({ protocol: /^https$/ });
/** Servers on this computer need no TLS. */
const upstreamUrl = z.union([
  httpsUrl,
  z.url({ protocol: /^http$/, hostname: /^(localhost|127\.0\.0\.1)$/ }),
]);

/** A remote MCP server that the gateway forwards to, as `connector-gateway.json` lists it. */
export const gatewayConnectorSchema = z.strictObject({
  /** The name in the connector's address, `/connectors/<id>/mcp`. */
  id: z.string().regex(/^[\w-]+$/),
  /** Shown in the market, instead of the id. */
  name: z.string().min(1).optional(),
  description: z.string().optional(),
  upstream: upstreamUrl,
  /** Sent with each request, for example the key of an account that all users of this back end share. */
  headers: z.record(z.string(), z.string()).optional(),
  /** The provider's authorisation server. Users then sign in there, and this client's secret stays here. */
  oauth: z
    .strictObject({
      authorizationUrl: upstreamUrl,
      tokenUrl: upstreamUrl,
      clientId: z.string().min(1),
      clientSecret: z.string().min(1).optional(),
    })
    .optional(),
  /** Set for "composio", through which several applications are reached. The market then lists these. */
  toolkits: z
    .array(z.strictObject({ slug: z.string().regex(/^[\w-]+$/), name: z.string().min(1) }))
    .optional(),
});

export type GatewayConnector = z.infer<typeof gatewayConnectorSchema>;
