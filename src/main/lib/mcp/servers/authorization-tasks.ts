import { linkedAbort } from '#shared/async/abort.ts';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { AuthorizationAttempt } from '../connectors/connector-auth.ts';

interface AuthorizationTask {
  /** Identifies one revision of one identity's connector. */
  key: string;
  scope: LocalIdentityScope;
  name: string;
}

interface RunningTask extends AuthorizationTask {
  abort: (reason: unknown) => void;
}

type Operation = (attempt: Omit<AuthorizationAttempt, 'onWaitingForUser'>) => Promise<void>;

/** Runs the connectors' sign-ins, at most one for each connector. */
export class AuthorizationTasks {
  readonly #running = new Set<RunningTask>();

  /**
   * Cancels the connector's running sign-in and starts another. Returns false if this one was cancelled, superseded
   * in turn or given up. Throws if it fails otherwise.
   */
  async run(
    task: AuthorizationTask,
    caller: AbortSignal | undefined,
    operation: Operation,
  ): Promise<boolean> {
    if (caller?.aborted) return false;
    this.cancel(task.scope, task.name);
    const { signal, abort } = linkedAbort(caller);
    const running = { ...task, abort };
    this.#running.add(running);
    const isCurrent = (): boolean => !signal.aborted && this.#running.has(running);
    const assertCurrent = (): void => {
      if (!isCurrent()) throw new CodedError('MCP_OAUTH_FLOW_STALE');
    };
    try {
      await operation({ signal, assertCurrent });
      return isCurrent();
    } catch (error) {
      if (isCurrent() && !hasErrorCode(error, 'MCP_OAUTH_FLOW_STALE')) throw error;
      return false;
    } finally {
      this.#running.delete(running);
    }
  }

  cancel(scope: LocalIdentityScope, name: string): void {
    this.#cancel((task) => task.name === name && isSameIdentityScope(task.scope, scope));
  }

  /** Cancels the identity's sign-ins whose connectors are gone or have changed. */
  retain(scope: LocalIdentityScope, keys: ReadonlySet<string>): void {
    this.#cancel((task) => isSameIdentityScope(task.scope, scope) && !keys.has(task.key));
  }

  cancelAll(): void {
    this.#cancel(() => true);
  }

  #cancel(matches: (task: RunningTask) => boolean): void {
    for (const task of this.#running) {
      if (!matches(task)) continue;
      this.#running.delete(task);
      task.abort(new DOMException('The sign-in was cancelled', 'AbortError'));
    }
  }
}
