import * as z from 'zod';
import type { ChannelConfig } from '../framework/plugins/channel-plugin.ts';

const optionalText = z
  .string()
  .trim()
  .transform((text) => text || undefined)
  .optional()
  .catch(undefined);

const address = z
  .url()
  .transform((url) => url.replace(/\/$/, ''))
  .optional()
  .catch(undefined);

const configSchema = z.object({
  enabled: z.boolean().catch(false),
  clientId: z.string().trim().catch(''),
  clientSecret: z.string().trim().catch(''),
  accessPolicy: z.enum(['open', 'pairing']).catch('pairing'),
  /** Sends cards and proactive messages. Defaults to the client id. */
  robotCode: optionalText,
  cardTemplateId: optionalText,
  /** "card" sends every answer as a card, also one that did not grow. */
  messageType: optionalText,
  /** Whether local files that an answer names are uploaded. Defaults to true. */
  enableMediaUpload: z.boolean().optional().catch(undefined),
  /** Set if the application belongs to another edition of the platform. */
  endpoints: z
    .object({
      apiBaseUrl: address,
      oapiBaseUrl: address,
      streamGatewayUrl: address,
      openPlatformUrl: address,
    })
    .optional()
    .catch(undefined),
});

/** The settings of a channel of the Tamblo family. */
export type TambloChannelConfig = z.infer<typeof configSchema>;

export function readTambloConfig(config: ChannelConfig): TambloChannelConfig {
  return configSchema.parse(config);
}
