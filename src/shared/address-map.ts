import * as z from 'zod';

/** The variable that holds the path of the address map. It is unset in production. */
export const addressMapVariable = 'NUVIKWORK_ADDRESS_MAP';

/**
 * Tells the local back end which proxy the application uses, including its password, so that the back end's own
 * requests use it too. Empty means no proxy.
 */
export const applicationProxyHeader = 'x-nuvikwork-proxy';

/** Maps the hosts of the service origins to servers on this machine. */
export const addressMapSchema = z.object({
  /** Maps a host name to a loopback port that speaks TLS. */
  hosts: z.record(z.string(), z.int().min(1).max(65535)),
  /** The certificate authority that signed the servers' certificates, as PEM text. */
  certificateAuthority: z.string(),
  /**
   * The client certificate and key, as PEM text. Other users of the machine can reach the ports but cannot read
   * this file.
   */
  clientIdentity: z.string(),
  /** The websites among the hosts. Browsers open them without the client certificate. */
  sites: z
    .object({
      hosts: z.array(z.string()),
      /** The SHA-256 digest of the certificate's public key, in base64, by which a browser accepts it. */
      keyDigest: z.string(),
    })
    .optional(),
  /** Where the local device gateway is found, and the key that verifies its answers. */
  gatewayDiscovery: z
    .object({ url: z.string(), publicKeyB64: z.string(), keyId: z.int() })
    .optional(),
});

export type AddressMap = z.infer<typeof addressMapSchema>;
