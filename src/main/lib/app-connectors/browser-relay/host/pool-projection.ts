import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { BrowserPoolEntry, CallBrowserTool } from './pool-entry.ts';
import { readingTools } from '../runtime/tool-names.ts';
import type { RelayWorker } from './relay-worker.ts';

interface Deps {
  entry: Pick<BrowserPoolEntry, 'register' | 'remove'>;
  /** Wraps each call of an agent's tool, to hold it to the tabs that the user has selected. */
  guardCall: (call: CallBrowserTool) => CallBrowserTool;
  /** Returns the runtime whose tools agents may use now, if any. */
  findToolSource: () => Promise<RelayWorker | undefined>;
  log: CategoryLogger;
}

const toolCallTimeoutMs = 70_000;
/** The system's browser agent carries out whole tasks, and has a time limit of its own. */
const agentCallTimeoutMs = 16 * 60_000;

/** Keeps the browser's tools in the pool of the identity that uses the connector. */
export class PoolProjection {
  /** Grows with each change that may have brought other tools. */
  toolSetRevision = 0;
  scope: LocalIdentityScope | undefined;
  readonly #deps: Deps;
  #isStopping = false;
  #last: Promise<void> = Promise.resolve();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Brings the pool in line with the relay's status. Runs after each other, so that registrations never overlap. */
  schedulePoolSync(reason: string): void {
    this.toolSetRevision++;
    const { scope } = this;
    if (this.#isStopping || !scope || !isIdentityHostScopeCurrent(scope)) return;
    this.#last = this.#last.then(async () => {
      if (this.scope !== scope || !isIdentityHostScopeCurrent(scope)) return;
      try {
        await runWithChatIdentityScope(scope, () => this.#syncPoolFromStatus(scope));
      } catch (error) {
        const fields = { reason, error: errorMessage(error) };
        this.#deps.log.warn('Browser Relay pool sync failed', fields);
      }
    });
  }

  /** Lets no further synchronisation begin, and waits for the running ones. */
  async drain(): Promise<void> {
    this.#isStopping = true;
    await this.#last;
  }

  resume(): void {
    this.#isStopping = false;
  }

  async unregisterBrowserPoolEntry(worker: RelayWorker | undefined): Promise<void> {
    if (worker) worker.isPoolEntryRegistered = false;
    if (this.scope) await this.#deps.entry.remove();
  }

  async #syncPoolFromStatus(scope: LocalIdentityScope): Promise<void> {
    const { entry, guardCall, findToolSource } = this.#deps;
    const worker = await findToolSource();
    if (!worker) {
      await this.unregisterBrowserPoolEntry(undefined);
      return;
    }
    const { client } = worker;
    const listed = await client.listTools();
    const tools = listed.tools.map((tool) => {
      const readOnlyHint = readingTools.includes(tool.name);
      return { ...tool, annotations: { readOnlyHint } };
    });
    if (!isIdentityHostScopeCurrent(scope)) {
      throw new CodedError('IDENTITY_PROVIDER_INSTANCE_STALE');
    }
    const timeout = worker.link.inProcess ? agentCallTimeoutMs : toolCallTimeoutMs;
    const call: CallBrowserTool = (name, input, signal, { onProgress } = {}) =>
      client.callTool({ name, arguments: input }, { signal, onprogress: onProgress, timeout });
    await entry.register(scope, client, tools, guardCall(call));
    worker.isPoolEntryRegistered = true;
  }
}
