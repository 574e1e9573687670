import type { LookupFunction } from 'node:net';
import { createSecureContext, type SecureContext } from 'node:tls';
import type { buildConnector } from 'undici';
import buildLibraryConnector from 'undici/lib/core/connect.js';
import type { AddressMap } from '#shared/address-map.ts';
import { observeConnector } from '../observation/connection-observer.ts';
import { observedLookup } from '../observation/system-dns.ts';

export const connectTimeout = 10_000;

interface ConnectorOptions {
  /** Returns the authorities that the connection to a host may trust. */
  getTrustedContext: (hostname: string) => SecureContext;
  /** Called for each connection, because restarted servers may listen on another port. */
  readAddressMap: () => AddressMap | undefined;
  /** Defaults to the system resolver. */
  lookup?: LookupFunction;
  timeout?: number;
}

/**
 * Creates a connector that always verifies certificates. Hosts in the address map connect to this machine and
 * trust only the map's authority, which is trusted nowhere else.
 */
export function createConnector(options: ConnectorOptions): buildConnector.connector {
  const { readAddressMap, getTrustedContext, lookup = observedLookup, timeout } = options;
  const build = (secureContext: SecureContext): buildConnector.connector =>
    buildLibraryConnector({
      secureContext,
      lookup,
      rejectUnauthorized: true,
      timeout: timeout ?? connectTimeout,
    });
  let toMapped: buildConnector.connector | undefined;
  const toOthers = new WeakMap<SecureContext, buildConnector.connector>();

  return observeConnector((target, done) => {
    const addressMap = readAddressMap();
    const port = addressMap?.hosts[target.hostname];
    if (!addressMap || !port) {
      const context = getTrustedContext(target.hostname);
      const connect = toOthers.get(context) ?? build(context);
      toOthers.set(context, connect);
      connect(target, done);
      return;
    }
    toMapped ??= build(createMappedContext(addressMap));
    const servername = target.servername || target.hostname;
    toMapped({ ...target, hostname: '127.0.0.1', port: String(port), servername }, done);
  });
}

function createMappedContext({ certificateAuthority, clientIdentity }: AddressMap): SecureContext {
  return createSecureContext({
    ca: certificateAuthority,
    cert: clientIdentity,
    key: clientIdentity,
  });
}
