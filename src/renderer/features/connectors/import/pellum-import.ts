import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';

/** The connectors that the messaging product offers to import. Each handle expires after a while. */
export const pellumActivationSchema = z.looseObject({
  connectors: z.array(
    z.looseObject({
      serverName: z.string().min(1),
      displayName: z.string().optional(),
      handle: z.string().min(1),
    }),
  ),
});

export type PellumActivation = z.infer<typeof pellumActivationSchema>;

interface ImportDeps {
  /** Returns the handle under which the connector can be imported. `isRefreshed` asks for a new one. */
  prepareCandidate: (serverName: string, isRefreshed: boolean) => Promise<{ handle: string }>;
  startImport: (candidate: { handle: string }) => Promise<unknown>;
  refetchConnectors: () => Promise<unknown>;
  showFailure: () => void;
  /** The names that are being added. */
  onPendingChanged: (serverNames: readonly string[]) => void;
}

/** Imports connectors from the messaging product's AI hub, each at most once at a time. */
export class PellumImport {
  readonly #deps: ImportDeps;
  readonly #pending = new Set<string>();

  constructor(deps: ImportDeps) {
    this.#deps = deps;
  }

  async addPellumConnector(serverName: string): Promise<void> {
    if (this.#pending.has(serverName)) return;
    this.#setPending(serverName, true);
    try {
      await this.#import(serverName);
      await this.#deps.refetchConnectors();
    } catch {
      this.#deps.showFailure();
    } finally {
      this.#setPending(serverName, false);
    }
  }

  /** An expired handle is renewed once. */
  async #import(serverName: string): Promise<void> {
    const { prepareCandidate, startImport } = this.#deps;
    const { handle } = await prepareCandidate(serverName, false);
    try {
      await startImport({ handle });
    } catch (error) {
      if (!errorMessage(error).includes('PELLUM_CANDIDATE_EXPIRED')) throw error;
      const fresh = await prepareCandidate(serverName, true);
      await startImport({ handle: fresh.handle });
    }
  }

  #setPending(serverName: string, isPending: boolean): void {
    if (isPending) this.#pending.add(serverName);
    else this.#pending.delete(serverName);
    this.#deps.onPendingChanged([...this.#pending]);
  }
}
