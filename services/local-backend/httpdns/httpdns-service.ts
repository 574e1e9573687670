import { createHmac, randomUUID } from 'node:crypto';
import path from 'node:path';
import * as z from 'zod';
import { type HttpdnsReply, httpdnsResolvePath, httpdnsSignedText } from '#shared/httpdns.ts';
import { json, type Route } from '../core/call.ts';
import { isSameSecret } from '#platform/system/same-secret.ts';
import { StateFile } from '../core/state-file.ts';

/** The state file has this shape and can be edited by hand. */
const zoneSchema = z.object({
  /** Maps an account id to its secret key. */
  accounts: z.record(z.string(), z.string()),
  /** Maps a host name to its addresses. */
  records: z.record(z.string(), z.array(z.ipv4()).min(1)),
});
type Zone = z.infer<typeof zoneSchema>;

const ttlSeconds = 60;

/** Answers signed HTTP-DNS queries for the hosts in its state file. It starts without accounts or records. */
export class HttpdnsService {
  readonly #zone: StateFile<Zone>;

  constructor({ folder }: { folder: string }) {
    this.#zone = new StateFile({
      file: path.join(folder, 'httpdns.json'),
      schema: zoneSchema,
      initial: () => ({ accounts: {}, records: {} }),
    });
  }

  get routes(): Route[] {
    return [
      {
        method: 'GET',
        path: httpdnsResolvePath,
        handle: ({ url }) => json(this.#resolve(url.searchParams)),
      },
    ];
  }

  setZone(zone: Zone): void {
    this.#zone.update(() => zone);
  }

  #resolve(query: URLSearchParams): HttpdnsReply {
    const read = (name: string): string => query.get(name) ?? '';
    const [account, host, expires] = [read('account'), read('host'), read('expires')];
    const { accounts, records } = this.#zone.read();
    if (!Object.hasOwn(accounts, account)) return { noIpCode: 'InvalidAccount' };
    const signature = createHmac('sha256', accounts[account]!)
      .update(httpdnsSignedText(account, host, expires))
      .digest('hex');
    if (!isSameSecret(read('signature'), signature)) return { noIpCode: 'SignatureNotMatch' };
    if (!(Number(expires) * 1000 > Date.now())) return { noIpCode: 'SignatureExpired' };
    if (!Object.hasOwn(records, host)) return { noIpCode: 'NonWhitelistDomain' };
    return { addresses: records[host]!, ttlSeconds, queryId: randomUUID() };
  }
}
