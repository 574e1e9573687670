import { createPrivateKey, createPublicKey, generateKeyPairSync, sign } from 'node:crypto';
import path from 'node:path';
import {
  DEVICE_SOCKET_PATH,
  type Discovery,
  DISCOVERY_PATH,
} from '#shared/device-sync/gateway-frames.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import type { GatewayDiscovery } from '#shared/profile/deployments.ts';
import { readFileIfExists, writePrivateFile } from '../core/private-file.ts';

const keyId = 1;
/** The clock of another computer can be hours ahead, for example if it has taken the local time for UTC. */
const lifetimeMs = 24 * 60 * 60_000;

/** Signs the answers that name the gateway's socket. The application gets the public key from the address map. */
export class DiscoverySigner {
  readonly #privateKey: string;

  constructor(folder: string) {
    const file = path.join(folder, 'gateway-key.pem');
    const stored = readKey(file);
    this.#privateKey = stored ?? createKey();
    if (!stored) writePrivateFile(file, this.#privateKey);
  }

  get configuration(): GatewayDiscovery {
    const { x = '' } = createPublicKey(this.#privateKey).export({ format: 'jwk' });
    return {
      url: serviceOrigins.api + DISCOVERY_PATH,
      publicKeyB64: Buffer.from(x, 'base64url').toString('base64'),
      keyId,
    };
  }

  answer(now = Date.now()): Discovery {
    const address = new URL(DEVICE_SOCKET_PATH, serviceOrigins.api);
    address.protocol = 'wss:';
    const content = { sockets: [address.href], expires_at: now + lifetimeMs };
    const payload = Buffer.from(JSON.stringify(content));
    const signature = sign(null, payload, createPrivateKey(this.#privateKey));
    return {
      payload: payload.toString('base64'),
      signature: signature.toString('base64'),
      key_id: keyId,
    };
  }
}

/** Returns undefined if the key is missing or damaged. Applications find a new one in the address map. */
function readKey(file: string): string | undefined {
  const stored = readFileIfExists(file);
  try {
    if (stored !== undefined) createPrivateKey(stored);
    return stored;
  } catch {
    return undefined;
  }
}

function createKey(): string {
  const { privateKey } = generateKeyPairSync('ed25519');
  return privateKey.export({ format: 'pem', type: 'pkcs8' }).toString();
}
