import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import type { ShellExecutionEnvironment } from './execution-environment.ts';

interface CapturedExecutionEnvironment {
  readonly executionEnv: ShellExecutionEnvironment;
  /** Throws if the environment has changed since it was captured. */
  readonly assertCurrent: () => void;
}

/** Remembers where the commands of each conversation's latest turn run. */
export class ExecutionEnvironmentStore {
  readonly #entries = new Map<
    string,
    { environment: ShellExecutionEnvironment; turnId: string; revision: number }
  >();
  #lastRevision = 0;

  beginTurn(subChatId: string, turnId: string, environment: ShellExecutionEnvironment): void {
    const known = this.#entries.get(subChatId);
    const revision = known?.environment === environment ? known.revision : ++this.#lastRevision;
    this.#entries.set(subChatId, { environment, turnId, revision });
  }

  get(subChatId: string): ShellExecutionEnvironment | undefined {
    return this.#entries.get(subChatId)?.environment;
  }

  getForTurn(subChatId: string, turnId: string): ShellExecutionEnvironment | undefined {
    const entry = this.#entries.get(subChatId);
    return entry?.turnId === turnId ? entry.environment : undefined;
  }

  /** Returns a number that changes whenever the conversation's environment does. */
  getRevision(subChatId: string): number {
    return this.#entries.get(subChatId)?.revision ?? 0;
  }

  clear(subChatId: string): void {
    this.#entries.delete(subChatId);
  }

  /** `fallback` applies to a conversation that has not had a turn yet. */
  capture(
    subChatId: string,
    fallback: () => ShellExecutionEnvironment,
  ): CapturedExecutionEnvironment {
    const read = (): ShellExecutionEnvironment => this.get(subChatId) ?? fallback();
    const executionEnv = read();
    const revision = this.getRevision(subChatId);
    return {
      executionEnv,
      assertCurrent: () => {
        if (revision === this.getRevision(subChatId) && executionEnv === read()) return;
        throw new CodedError('EXECUTION_ENVIRONMENT_CHANGED');
      },
    };
  }
}

export const executionEnvironmentStore = new ExecutionEnvironmentStore();

type EnvironmentOwner = (chatId: string, subChatId: string) => CapturedExecutionEnvironment;

let owner: EnvironmentOwner | undefined;

export function installExecutionEnvironmentOwner(capture: EnvironmentOwner): Dispose {
  owner = capture;
  return () => {
    if (owner === capture) owner = undefined;
  };
}

/** Captures the conversation's environment for work that must notice a change of it, or of the identity. */
export function captureSubChatExecutionEnvironment(
  chatId: string,
  subChatId: string,
): CapturedExecutionEnvironment {
  if (!owner) throw new Error('SubChat execution environment owner is unavailable');
  const scope = requireChatIdentityScope();
  assertSubChatIdentityAccess(subChatId);
  const captured = owner(chatId, subChatId);
  return Object.freeze({
    executionEnv: captured.executionEnv,
    assertCurrent() {
      assertLocalIdentityScope(scope);
      captured.assertCurrent();
    },
  });
}
