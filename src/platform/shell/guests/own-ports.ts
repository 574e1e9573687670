import { subscribe } from 'node:diagnostics_channel';
import type { Server } from 'node:net';

/** Knows the TCP ports of every server that this process has started since, whoever did. */
export class OwnPorts {
  readonly #servers = new Set<Server>();

  constructor() {
    subscribe('tracing:net.server.listen:asyncEnd', (message) => {
      const { server } = message as { server: Server };
      this.#servers.add(server);
      server.once('close', () => this.#servers.delete(server));
    });
  }

  has(port: number): boolean {
    return Array.from(this.#servers).some((server) => {
      const address = server.address();
      return typeof address === 'object' && address?.port === port;
    });
  }
}
