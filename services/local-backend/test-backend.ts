import { mkdtempSync, rmSync } from 'node:fs';
import { Agent as HttpsAgent } from 'node:https';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { Agent, buildConnector } from 'undici';
import { WebSocket } from 'ws';
import type { AddressMap } from '#shared/address-map.ts';
import { addressMapFile, type Backend, startBackend } from './backend.ts';
import type { Services, ServicesOptions } from './services.ts';
import type { Tokens } from './sign-in/accounts.ts';
import type { Identity } from './sign-in/identities.ts';

export interface TestBackend
  extends Omit<Backend, 'services'>, Omit<Services, 'router' | 'siteRouter'> {
  /** The path to pass to a program under test in its environment. */
  addressMapFile: string;
  /** Reaches the service origins, as the application does in development. */
  fetch: typeof fetch;
  /** Returns tokens for the local user, or for another of `accounts.identities`. */
  signIn: (identity?: Identity) => Tokens & { modelKey: string };
}

/** Starts the local back end in this process, on a free port. The caller must close it. */
export async function startTestBackend(
  options: Partial<ServicesOptions> = {},
): Promise<TestBackend> {
  const temporary = options.folder ? undefined : mkdtempSync(path.join(tmpdir(), 'local-backend-'));
  const folder = options.folder ?? temporary ?? '';
  const backend = await startBackend({
    folder,
    environment: {},
    environmentFile: path.join(folder, '.env'),
    localName: 'Alex',
    hasTestAccounts: true,
    accessTokenSeconds: 60 * 60,
    controlToken: 'test',
    ...options,
  });
  const services = await backend.services();
  const { accounts } = services;
  return {
    ...services,
    addressMap: backend.addressMap,
    addressMapFile: addressMapFile(folder),
    fetch: createMappedFetch(backend.addressMap),
    signIn(identity = accounts.identities[0]) {
      const tokens = accounts.signIn(identity);
      return { ...tokens, modelKey: accounts.issueModelKey(tokens).token };
    },
    async close() {
      await backend.close();
      if (temporary) rmSync(temporary, { recursive: true, force: true });
    },
  };
}

/** Creates a `fetch` that resolves the service origins through the address map. */
export function createMappedFetch(addressMap: AddressMap): typeof fetch {
  const { hosts, certificateAuthority: ca, clientIdentity } = addressMap;
  const connect = buildConnector({ ca, cert: clientIdentity, key: clientIdentity });
  const dispatcher = new Agent({
    connect: (target, done) =>
      connect(
        {
          ...target,
          hostname: '127.0.0.1',
          port: String(hosts[target.hostname]),
          servername: target.hostname,
        },
        done,
      ),
  });
  return (input, init) => fetch(input, { ...init, dispatcher } as RequestInit);
}

/** Opens a WebSocket to an address of the service origins. Rejects with the status if the back end refuses. */
export function openMappedSocket(
  { hosts, certificateAuthority: ca, clientIdentity }: AddressMap,
  address: string,
  accessToken: string,
): Promise<WebSocket> {
  const { hostname, pathname } = new URL(address);
  const socket = new WebSocket(`wss://127.0.0.1:${hosts[hostname]}${pathname}`, {
    agent: new HttpsAgent({
      ca,
      cert: clientIdentity,
      key: clientIdentity,
      servername: hostname,
    }),
    headers: { authorization: `Bearer ${accessToken}` },
  });
  return new Promise((resolve, reject) => {
    socket.on('open', () => resolve(socket));
    socket.on('error', reject);
  });
}
