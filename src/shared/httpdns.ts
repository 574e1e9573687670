import * as z from 'zod';

/** Takes the query parameters `account`, `host`, `expires` (epoch seconds) and `signature`. */
export const httpdnsResolvePath = '/httpdns/v1/resolve';

/** Returns the text whose HMAC-SHA256, keyed with the account's secret and in hex, signs a query. */
export function httpdnsSignedText(accountId: string, host: string, expires: string): string {
  return [accountId, host, expires].join('\n');
}

export const httpdnsReplySchema = z.union([
  z.object({ addresses: z.array(z.ipv4()).min(1), ttlSeconds: z.number(), queryId: z.string() }),
  z.object({
    noIpCode: z.enum([
      'NonWhitelistDomain',
      'InvalidAccount',
      'SignatureExpired',
      'SignatureNotMatch',
    ]),
  }),
]);
export type HttpdnsReply = z.infer<typeof httpdnsReplySchema>;
