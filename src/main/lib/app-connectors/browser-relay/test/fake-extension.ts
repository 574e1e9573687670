import { WebSocket } from 'ws';
import { onTestFinished } from 'vitest';
import { browserExtensionId } from '#shared/app-connectors/browser-relay.ts';

type Message = Record<string, any>; // oxlint-disable-line typescript/no-explicit-any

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
  readonly #socket: WebSocket;

  private constructor(socket: WebSocket) {
    this.#socket = socket;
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
    }: { origin?: string; capabilities?: string[]; displayName?: string } = {},
  ): Promise<FakeExtension> {
    const socket = new WebSocket(`ws://127.0.0.1:${port}/extension`, { origin });
    onTestFinished(() => socket.terminate());
    const extension = new FakeExtension(socket);
    await new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject));
    if (displayName) {
      const params = {
        displayName,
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
