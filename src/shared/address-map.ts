import { isRecord } from './json.ts';

/** The variable that holds the path of the address map. It is unset in production. */
export const addressMapVariable = 'NUVIKWORK_ADDRESS_MAP';

/**
 * Tells the local back end which proxy the application uses, including its password, so that the back end's own
 * requests use it too. Empty means no proxy.
 */
export const applicationProxyHeader = 'x-nuvikwork-proxy';

/** Maps the hosts of the service origins to servers on this machine. The local back end writes it. */
export interface AddressMap {
  /** Maps a host name to a loopback port that speaks TLS. */
  hosts: Record<string, number>;
  /** The certificate authority that signed the servers' certificates, as PEM text. */
  certificateAuthority: string;
  /**
   * The client certificate and key, as PEM text. Other users of the machine can reach the ports but cannot read
   * this file.
   */
  clientIdentity: string;
  /** The websites among the hosts. Browsers open them without the client certificate. */
  sites?: {
    hosts: string[];
    /** The SHA-256 digest of the certificate's public key, in base64, by which a browser accepts it. */
    keyDigest: string;
  };
  /** Where the local device gateway is found, and the key that verifies its answers. */
  gatewayDiscovery?: { url: string; publicKeyB64: string; keyId: number };
}

/**
 * Tests for an address map. The application reads it before it launches the browser, and the schema library would hold
 * that up.
 */
export function isAddressMap(value: unknown): value is AddressMap {
  return (
    isRecord(value) &&
    isRecord(value.hosts) &&
    Object.values(value.hosts).every((port) => Number.isInteger(port)) &&
    typeof value.certificateAuthority === 'string' &&
    typeof value.clientIdentity === 'string'
  );
}
