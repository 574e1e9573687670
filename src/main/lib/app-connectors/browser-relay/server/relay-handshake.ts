import { createHmac } from 'node:crypto';

interface Connection {
  port: number;
  /** Each side chooses one, so that no proof can be used a second time. */
  extensionNonce: string;
  relayNonce: string;
}

/**
 * Returns the proof that its sender knows the key. It holds in one direction of one connection. Because of the port, a
 * program that listens in the relay's place cannot pass on the proofs of a relay that had to take another port.
 */
export function createProof(
  key: string,
  sender: 'extension' | 'relay',
  { port, extensionNonce, relayNonce }: Connection,
): string {
  const subject = [sender, port, extensionNonce, relayNonce].join(':');
  return createHmac('sha256', key).update(subject).digest('hex');
}
