import * as z from 'zod/mini';
import type { PanelLocale } from '../panel-context.tsx';

const parameterSchema = z.looseObject({
  key: z.string(),
  label: z.optional(z.string()),
  label_zh: z.optional(z.string()),
  description: z.optional(z.string()),
  description_zh: z.optional(z.string()),
  placeholder: z.optional(z.string()),
  required: z.optional(z.boolean()),
  sensitive: z.optional(z.boolean()),
});

/** A connector that the assistants of a space can use, as the space service lists it. */
export const spaceConnectorSchema = z.looseObject({
  id: z.string(),
  name: z.string(),
  name_zh: z.optional(z.string()),
  description: z.optional(z.string()),
  description_zh: z.optional(z.string()),
  /** Whose market the connector comes from. */
  origin: z.string(),
  /** Names its installation in the space. */
  install_id: z.string(),
  /** How a member gives access to their account. */
  access: z.enum(['oauth', 'personal_key']),
  is_connected: z.boolean(),
  /** The values of a personal key. */
  parameters: z.optional(z.array(parameterSchema)),
});
export type SpaceConnector = z.infer<typeof spaceConnectorSchema>;

export const authorizationStartSchema = z.looseObject({
  kind: z.string(),
  connection_id: z.optional(z.string()),
  session: z.optional(z.unknown()),
  automatic_registration: z.optional(z.boolean()),
  version: z.number(),
  nonce: z.string(),
});

export function describeConnector(connector: SpaceConnector, locale: PanelLocale): string {
  const { description = '', description_zh: chinese } = connector;
  return (locale === 'zh' && chinese) || description;
}
