import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { CapabilityContext, ToolTurn } from './runtime-capabilities.ts';

/** The tool lists that are being read for a turn. */
export interface PreparedDirectory {
  /** Resolves when all of them have been read. It never rejects. */
  ready: Promise<void>;
  release: Dispose;
}

interface DiscoveryPreparation {
  sourceChatId: string;
  turnId: string;
  signal: AbortSignal;
  directory: PreparedDirectory;
  release: Dispose;
}

interface Deps {
  /** Starts to read the tool lists of the identity's connectors. */
  prepareDirectory: (scope: LocalIdentityScope, signal: AbortSignal) => PreparedDirectory;
  log: CategoryLogger;
}

const emptyLease = { release: (): void => {} };

/** Reads the connectors' tool lists as soon as a turn starts, so that its engine finds them ready. */
export class ToolDiscoveryPreparations {
  readonly #deps: Deps;
  readonly #bySubChat = new Map<string, DiscoveryPreparation>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Prepares the tool lists until the turn ends or the lease is released. A failure does not affect the turn. */
  beginToolDiscoveryPreparation(turn: ToolTurn): { release: Dispose } {
    const { chatId: sourceChatId, subChatId, hostTurnId: turnId, signal } = turn;
    if (signal.aborted) return emptyLease;
    let directory: PreparedDirectory;
    try {
      assertLocalIdentityScope(turn.identityScope);
      directory = this.#deps.prepareDirectory(turn.identityScope, signal);
    } catch {
      const reason = 'context_unavailable';
      this.#deps.log.info('MCP directory preparation skipped', { reason });
      return emptyLease;
    }
    this.#bySubChat.get(subChatId)?.release();
    const release = (): void => {
      if (this.#bySubChat.get(subChatId) === preparation) this.#bySubChat.delete(subChatId);
      signal.removeEventListener('abort', release);
      directory.release();
    };
    const preparation = { sourceChatId, turnId, signal, directory, release };
    this.#bySubChat.set(subChatId, preparation);
    signal.addEventListener('abort', release, { once: true });
    return { release };
  }

  /** Returns the preparation of the session's running turn, if there is one. */
  resolveToolDiscoveryPreparation({
    agent,
  }: Pick<CapabilityContext, 'agent'>): DiscoveryPreparation | undefined {
    const preparation = this.#bySubChat.get(agent.subChatId);
    const isUsable =
      preparation?.sourceChatId === agent.chatId &&
      !preparation.signal.aborted &&
      agent.getRunningTurn()?.hostTurnId === preparation.turnId;
    return isUsable ? preparation : undefined;
  }
}
