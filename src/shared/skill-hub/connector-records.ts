import * as z from 'zod';
import { validItems } from '#shared/valid-items.ts';

// The records of the connector hub as they are sent. Fields that this client does not know are kept.

const texts = z.record(z.string(), z.string());

export const hubResourceIdSchema = z.string().regex(/^[\w.:@-]{1,200}$/);

export const hubCategorySchema = z.looseObject({
  code: z.string(),
  display_name_i18n: texts.optional(),
  /** How many resources of the requested type it has. */
  item_count: z.number().optional().catch(undefined),
});

export const connectorKindSchema = z.enum(['mcp', 'cli', 'application', 'composio']);

/** A connector as lists show it. */
export const connectorCardSchema = z.looseObject({
  id: hubResourceIdSchema,
  server_key: z.string().min(1),
  connector_kind: connectorKindSchema,
  /** The connector's id in the market that it comes from. */
  external_ref: z.string().nullish(),
  display_name: z.string().nullish(),
  display_name_cn: z.string().nullish(),
  display_name_i18n: texts.nullish(),
  description: z.string().nullish(),
  description_cn: z.string().nullish(),
  description_i18n: texts.nullish(),
  icon_url: z.string().nullish(),
  category: hubCategorySchema.nullish(),
  auth_type: z.string().nullish(),
  connection_status: z.string().nullish(),
  provider_name: z.string().nullish(),
  tags: z.array(z.unknown()).nullish(),
  install_count: z.number().nullish(),
  /** False if it needs this computer or the user's sign-in, which tasks in the background do not have. */
  works_in_background: z.boolean().nullish(),
});

export const connectorPageSchema = z.looseObject({
  /** A connector of a kind that this client does not know must not hide the others. */
  items: validItems(connectorCardSchema),
  pagination: z.looseObject({
    page: z.int().min(1).optional(),
    max_page: z.int().min(0),
    total: z.int().min(0).optional(),
  }),
});

/** One MCP server of a connector. */
export const serverDescriptionSchema = z.looseObject({
  server_key: z.string().nullish(),
  auth_type: z.string().nullish(),
  /** The authorisation settings as JSON text. */
  auth_config: z.string().nullish(),
  protocol: z.string().nullish(),
  url: z.string().nullish(),
  command: z.string().nullish(),
  args: z.array(z.string()).nullish(),
  env: texts.nullish(),
  headers: texts.nullish(),
  timeout: z.number().positive().nullish(),
  gateway_type: z.string().nullish(),
  credential_schema: z.unknown().optional(),
  credential_mapping: z.unknown().optional(),
  parameters: z.array(z.looseObject({ key: z.string().min(1) })).nullish(),
});

/** How to install a connector. */
export const connectorInstallConfigSchema = z.looseObject({
  id: hubResourceIdSchema,
  server_key: z.string().min(1),
  connector_kind: connectorKindSchema,
  external_ref: z.string().nullish(),
  version: z.string().nullish(),
  config: z
    .looseObject({
      servers: z.array(serverDescriptionSchema).nullish(),
      gateway: z.unknown().optional(),
      /** The ZIP file of a command-line tool. */
      cli_package: z
        .looseObject({
          version: z.string().nullish(),
          url: z.string().nullish(),
          sha256: z.string().nullish(),
        })
        .nullish(),
    })
    .nullish(),
  extra: z.looseObject({}).nullish(),
  toolkit_slug: z.string().nullish(),
  gateway_path: z.string().nullish(),
});

/** A connector as its own screen shows it. */
export const connectorDetailSchema = connectorCardSchema.extend({
  readme_content: z.string().nullish(),
  readme_content_cn: z.string().nullish(),
  homepage_url: z.string().nullish(),
  /** The values that the user must supply, without any secret. */
  parameters: z.array(z.looseObject({ key: z.string().min(1) })).nullish(),
});

/** A resource that the account has installed. */
export const hubInstallSchema = z.looseObject({
  id: z.string().min(1),
  resource_type: z.string(),
  resource_id: hubResourceIdSchema,
  resource_origin: z.string().nullish(),
  enabled: z.boolean().optional(),
  connector_auth: z.looseObject({ connection_status: z.string().nullish() }).nullish(),
});

export const hubInstallListSchema = z.looseObject({ items: validItems(hubInstallSchema) });

export type HubCategory = z.infer<typeof hubCategorySchema>;
export type ConnectorCard = z.infer<typeof connectorCardSchema>;
export type ConnectorPage = z.infer<typeof connectorPageSchema>;
export type ServerDescription = z.infer<typeof serverDescriptionSchema>;
export type ConnectorInstallConfig = z.infer<typeof connectorInstallConfigSchema>;
export type ConnectorDetail = z.infer<typeof connectorDetailSchema>;
export type HubInstall = z.infer<typeof hubInstallSchema>;
