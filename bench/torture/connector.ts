import { delay } from '#shared/async/abort.ts';
import type { Actor, ActorDeps } from './actor.ts';
import { ConnectorServer } from './connector-server.ts';

const connector = { serverName: 'notes' };

/** Stays signed in to a connector, whose tool the agents call. */
export class Connector implements Actor {
  readonly #deps: ActorDeps;
  readonly #server = new ConnectorServer();

  constructor(deps: ActorDeps) {
    this.#deps = deps;
  }

  prepare = (): Promise<void> => this.#server.start();

  async begin(): Promise<void> {
    const { mcp } = this.#deps.device.rpc;
    const config = { type: 'http', url: this.#server.url } as const;
    await mcp.createCustomMcpServer.mutate({ ...connector, config });
    await mcp.startMcpAdaptorAuth.mutate(connector);
  }

  async use(signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      await this.#readStatus();
      await delay(500);
    }
  }

  isDone = async (): Promise<boolean> => (await this.#readStatus()) === 'connected';

  check(): void {
    const { saved } = this.#server;
    if (new Set(saved).size < saved.length) {
      throw new Error(`A connector's tool ran twice: ${saved.join(' ')}`);
    }
  }

  describe(): string {
    return `${this.#server.saved.length} calls of a connector`;
  }

  disconnect(): void {
    this.#server.cut();
  }

  async dispose(): Promise<void> {
    this.#server.close();
  }

  async #readStatus(): Promise<string | undefined> {
    const { servers } = await this.#deps.device.rpc.mcp.getMcpStatusSnapshot.query();
    const state = servers.find(({ name }) => name === connector.serverName);
    if (state?.status === 'needs-auth') throw new Error('The connector has lost its sign-in');
    return state?.status;
  }
}
