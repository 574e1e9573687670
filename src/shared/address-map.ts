import * as z from 'zod';

/** Names the file with the address map; absent in production. */
export const addressMapVariable = 'NUVIKWORK_ADDRESS_MAP';

/**
 * Tells the servers behind the map which proxy the application uses, with its password; empty for none. What they
 * fetch for the application has to leave by the same way.
 */
export const applicationProxyHeader = 'x-nuvikwork-proxy';

/** Leads the hosts of the service origins to servers on this machine. */
export const addressMapSchema = z.object({
  /** Host name to loopback port; the servers speak TLS. */
  hosts: z.record(z.string(), z.int().min(1).max(65535)),
  /** The certificate authority that signed the servers' certificates, as PEM text. */
  certificateAuthority: z.string(),
  /**
   * Certificate and key, as PEM text, by which the servers know who may use them. Only the person who runs
   * them can read this file; others on the machine reach the ports, too.
   */
  clientIdentity: z.string(),
});

export type AddressMap = z.infer<typeof addressMapSchema>;
