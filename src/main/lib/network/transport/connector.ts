import { createRequire } from 'node:module';
import type { LookupFunction } from 'node:net';
import { createSecureContext, type SecureContext } from 'node:tls';
import type { Agent, buildConnector } from 'undici';
import type { AddressMap } from '#shared/address-map.ts';
import { observeConnector } from '../observation/connection-observer.ts';
import { observedLookup } from '../observation/system-dns.ts';

const require = createRequire(import.meta.url);

/** The parts of the library that most requests need. Its main entry loads four times as much. */
export const loadAgent = () => require('undici/lib/dispatcher/agent.js') as typeof Agent;
const loadBuildConnector = () => require('undici/lib/core/connect.js') as typeof buildConnector;

export const connectTimeout = 10_000;

interface ConnectorOptions {
  getTrustedContext: () => SecureContext;
  /** Asked for each connection: servers that were started again may have another port. */
  readAddressMap: () => AddressMap | undefined;
  /** The system's if not given. */
  lookup?: LookupFunction;
  timeout?: number;
}

/**
 * Opens the connections under our requests. Certificates are always verified. Hosts of the address map
 * lead to this machine, where only the map's own authority counts, and nowhere else does it count.
 */
export function createConnector(options: ConnectorOptions): buildConnector.connector {
  const { readAddressMap, getTrustedContext, lookup = observedLookup, timeout } = options;
  const build = (secureContext: SecureContext): buildConnector.connector =>
    loadBuildConnector()({
      secureContext,
      lookup,
      rejectUnauthorized: true,
      timeout: timeout ?? connectTimeout,
    });
  let toMapped: buildConnector.connector | undefined;
  let toOthers: buildConnector.connector | undefined;

  return observeConnector((target, done) => {
    const addressMap = readAddressMap();
    const port = addressMap?.hosts[target.hostname];
    if (!addressMap || !port) {
      toOthers ??= build(getTrustedContext());
      toOthers(target, done);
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
