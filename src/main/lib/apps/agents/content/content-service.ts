import type Database from 'better-sqlite3';
import { isAppId } from '#shared/apps/structure.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import {
  type AgentContent,
  type AgentContentInput,
  normalizeAgentContentInput,
} from '#shared/messages/agent-content-records.ts';
import { invalidRequest } from '../capability-requests.ts';
import type { AgentContentRef } from '../response-model.ts';
import {
  AgentContentRepository,
  type ContentPage,
  type ContentReceipt,
} from './content-repository.ts';

const maxPageSize = 100;
const maxBindings = 100;
const maxIdLength = 256;

interface Deps {
  readonly getConnection: () => Database.Database;
  /** Throws once the databases no longer belong to the signed-in identity. */
  readonly assertCurrentAccess: () => void;
  /** Throws unless the application has the session, and unless it is active where that is asked. */
  readonly resolveSession: (
    appId: string,
    sessionId: string,
    options: { readonly active: boolean },
  ) => void;
  readonly track?: (event: {
    readonly appId: string;
    readonly operation: ContentOperation;
    readonly result: 'success' | 'failure';
  }) => void;
}

type ContentOperation = 'list' | 'save' | 'bind' | 'inject';

/** Who asks, and for how long. Without an application, the host does. */
export interface ContentInvocation {
  readonly appId?: string;
  readonly signal?: AbortSignal;
  /** In epoch milliseconds. */
  readonly deadlineAt: number;
}

type AppInvocation = ContentInvocation & { readonly appId: string };

/** Lets applications attach content to sessions, which the agents there then know. */
export class AgentContentService {
  readonly #deps: Deps;
  readonly #changes = new Emitter<{ readonly sessionId: string }>();

  /** Called when something else is attached to a session, or when its agent has received it. */
  readonly subscribe = this.#changes.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  list(
    input: { readonly sessionId?: string; readonly cursor?: string; readonly limit?: number },
    invocation: AppInvocation,
  ): ContentPage {
    return this.#invoke('list', invocation, (repository) => {
      const { sessionId, cursor, limit } = input;
      if (sessionId !== undefined) this.#resolve(invocation, sessionId, false);
      if (cursor !== undefined) requireId(cursor, 'cursor');
      const isSize = Number.isSafeInteger(limit) && limit! >= 1 && limit! <= maxPageSize;
      if (limit !== undefined && !isSize) throw invalidRequest('Invalid Content page size');
      return repository.list(invocation.appId, input);
    });
  }

  /** Stores content under an id. The agents of the sessions that it is attached to get the new version. */
  save(
    { id, ...input }: AgentContentInput & { readonly id: string },
    invocation: AppInvocation,
  ): { readonly id: string; readonly version: string } {
    requireId(id, 'id');
    const content = normalize(input);
    const { version, sessionIds } = this.#invoke('save', invocation, (repository) =>
      repository.save(invocation.appId, id, content),
    );
    this.#notify(sessionIds);
    return { id, version };
  }

  remove(id: string, invocation: AppInvocation): void {
    requireId(id, 'id');
    this.#notify(
      this.#invoke('save', invocation, (repository) => repository.remove(invocation.appId, id)),
    );
  }

  updateBindings(
    input: unknown,
    invocation: AppInvocation,
  ): { readonly bound: readonly string[]; readonly unbound: readonly string[] } {
    if (!isRecord(input)) throw invalidRequest('Invalid Content bindings input');
    const sessionId = requireId(input.sessionId, 'sessionId');
    const result = this.#invoke('bind', invocation, (repository) => {
      this.#resolve(invocation, sessionId, true);
      const [bind, unbind] = [readIds(input.bind, 'bind'), readIds(input.unbind, 'unbind')];
      if (bind.some((id) => unbind.includes(id))) {
        throw invalidRequest('Content cannot be bound and unbound together');
      }
      return repository.updateBindings(invocation.appId, sessionId, bind, unbind);
    });
    if (result.bound.length > 0 || result.unbound.length > 0) this.#notify([sessionId]);
    return result;
  }

  /** Returns the content that a request to an agent names. Throws `INVALID_REQUEST` if one of them has changed since. */
  readRequested(
    refs: readonly AgentContentRef[],
    invocation: AppInvocation,
  ): readonly AgentContent[] {
    return this.#invoke('inject', invocation, (repository) =>
      repository.readRequested(invocation.appId, refs),
    );
  }

  /** Returns what the agent of a session does not have yet, or undefined if it knows everything. */
  readPending(
    sessionId: string,
    invocation: ContentInvocation,
  ): ReturnType<AgentContentRepository['readPending']> {
    return this.#invoke('inject', invocation, (repository) => repository.readPending(sessionId));
  }

  /** Notes that the agent of a session has received content. */
  confirmSubmitted(receipt: ContentReceipt, invocation: ContentInvocation): void {
    requireId(receipt.sessionId, 'sessionId');
    for (const { referenceId, version } of receipt.references) {
      requireId(referenceId, 'referenceId');
      requireId(version, 'version');
    }
    if (!Number.isSafeInteger(receipt.revision) || receipt.revision < 0) {
      throw invalidRequest('Invalid Content receipt revision');
    }
    const isChanged = this.#invoke('inject', invocation, (repository) =>
      repository.confirm(receipt),
    );
    if (isChanged) this.#notify([receipt.sessionId]);
  }

  /** Has everything handed to the agent of a session again, because it has forgotten it. */
  forgetSubmitted(sessionId: string, invocation: ContentInvocation): void {
    this.#invoke('inject', invocation, (repository) => repository.forgetSubmitted(sessionId));
  }

  deleteSession(sessionId: string, invocation: ContentInvocation): void {
    this.#invoke('bind', invocation, (repository) => repository.deleteSession(sessionId));
  }

  #resolve({ appId }: AppInvocation, sessionId: string, active: boolean): void {
    this.#deps.resolveSession(appId, requireId(sessionId, 'sessionId'), { active });
  }

  #invoke<Result>(
    operation: ContentOperation,
    { appId, signal, deadlineAt }: ContentInvocation,
    work: (repository: AgentContentRepository) => Result,
  ): Result {
    const { getConnection, assertCurrentAccess, track } = this.#deps;
    const assertCurrent = (): void => {
      assertCurrentAccess();
      if (signal?.aborted) {
        const message = 'Agent Content operation was cancelled';
        throw new AgentCapabilityError('INVOCATION_CANCELLED', message);
      }
      if (!Number.isSafeInteger(deadlineAt) || deadlineAt <= Date.now()) {
        throw new AgentCapabilityError('DEADLINE_EXCEEDED', 'Agent Content operation timed out');
      }
      if (appId !== undefined && !isAppId(appId)) throw invalidRequest('Invalid application id');
    };
    let result: 'success' | 'failure' = 'failure';
    try {
      assertCurrent();
      const repository = new AgentContentRepository(getConnection(), assertCurrent);
      const value = repository.transaction(() => work(repository));
      result = 'success';
      return value;
    } catch (error) {
      throw toContentError(error);
    } finally {
      if (appId !== undefined) track?.({ appId, operation, result });
    }
  }

  #notify(sessionIds: readonly string[]): void {
    for (const sessionId of sessionIds) this.#changes.emit({ sessionId });
  }
}

function toContentError(error: unknown): AgentCapabilityError {
  if (error instanceof AgentCapabilityError) return error;
  const isBusy = /^SQLITE_(?:BUSY|LOCKED)/.test(errorCode(error) ?? '');
  const failure = isBusy
    ? new AgentCapabilityError('STORAGE_BUSY', 'Agent Content storage is busy')
    : new AgentCapabilityError('STORAGE_UNAVAILABLE', 'Agent Content storage operation failed');
  failure.cause = error;
  return failure;
}

function normalize(input: AgentContentInput): AgentContentInput {
  try {
    return normalizeAgentContentInput(input);
  } catch (error) {
    throw invalidRequest(error instanceof TypeError ? error.message : 'Invalid Agent content');
  }
}

function readIds(value: unknown, param: string): readonly string[] {
  if (!Array.isArray(value) || value.length > maxBindings) {
    throw invalidRequest('Invalid Content bindings size');
  }
  return [...new Set(value.map((id: unknown) => requireId(id, param)))].toSorted();
}

function requireId(value: unknown, param: string): string {
  if (typeof value === 'string' && value.trim() !== '' && value.length <= maxIdLength) return value;
  throw new AgentCapabilityError('INVALID_REQUEST', `${param} is not a valid id`, { param });
}
