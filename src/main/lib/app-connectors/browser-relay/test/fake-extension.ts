import { once } from 'node:events';
import { onTestFinished } from 'vitest';
import { WebSocket } from 'ws';
import { browserExtensionId } from '#shared/app-connectors/browser-relay.ts';
import { createProof } from '../server/relay-handshake.ts';

type Message = Record<string, any>; // oxlint-disable-line typescript/no-explicit-any

export const relayKey = '5e'.repeat(32);
/** What the application adds to the installed copy. */
export const deploymentMetadata = JSON.stringify({
  installSourceId: '0b0a1a2b-1c2d-4e3f-8a4b-5c6d7e8f9a0b',
  schemaVersion: 1,
  relayKey,
});

const allCapabilities = ['mcp-tools', 'browser-tab-handoff', 'selected-page-read'];

/** An extension that follows the protocol, for what the real one never does. */
export class FakeExtension {
  readonly received: Message[] = [];
  /** Answers the relay's requests by method. A thrown object becomes the error. */
  readonly answers: Record<string, (params: Message) => unknown> = {
    'tools/discover': () => ({ tools: [] }),
    'tabs/list': () => ({ tabs: this.tabs }),
  };
  tabs: Message[] = [];
  readonly closed: Promise<unknown>;
  readonly #socket: WebSocket;

  private constructor(socket: WebSocket) {
    this.#socket = socket;
    this.closed = once(socket, 'close');
    socket.on('message', (data: Buffer) => {
      const message = JSON.parse(data.toString()) as Message;
      this.received.push(message);
      if (message.id === undefined) return;
      const answer = this.answers[message.method as string];
      if (!answer) return;
      try {
        this.send({ id: message.id, result: answer(message.params as Message) });
      } catch (error) {
        this.send({ id: message.id, error });
      }
    });
  }

  static async connect(
    port: number,
    {
      origin = `chrome-extension://${browserExtensionId}`,
      capabilities = allCapabilities,
      displayName = 'Chrome',
      key = relayKey,
      browserId,
    }: {
      origin?: string;
      capabilities?: string[];
      displayName?: string;
      key?: string;
      browserId?: string;
    } = {},
  ): Promise<FakeExtension> {
    const extensionNonce = 'nonce of the extension';
    const address = `ws://127.0.0.1:${port}/extension?nonce=${encodeURIComponent(extensionNonce)}`;
    const socket = new WebSocket(address, { origin });
    onTestFinished(() => socket.terminate());
    const [data] = (await Promise.race([
      once(socket, 'message'),
      once(socket, 'close').then(() => Promise.reject(new Error('Refused'))),
    ])) as [Buffer];
    const { params: challenge } = JSON.parse(data.toString()) as Message;
    const connection = { port, extensionNonce, relayNonce: challenge.nonce as string };
    if (challenge.proof !== createProof(relayKey, 'relay', connection)) {
      throw new Error('The relay does not know the key');
    }
    const extension = new FakeExtension(socket);
    const proof = createProof(key, 'extension', connection);
    extension.send({ method: 'prove', params: { proof } });
    if (displayName) {
      const params = {
        displayName,
        browserId,
        browserType: 'chrome',
        extensionVersion: '1.0.0',
        capabilities,
      };
      extension.send({ method: 'extensionInfo', params });
    }
    return extension;
  }

  send(message: Message): void {
    this.#socket.send(JSON.stringify(message));
  }

  close(): void {
    this.#socket.close();
  }
}
