import { randomUUID } from 'node:crypto';
import { Lease, type Term } from '#main/lib/system/lease.ts';
import {
  AUTHORIZATION_REVOCATION_PENDING,
  type AuthorizationAction,
  type AuthorizationChange,
  type AuthorizationView,
  type OpenPlatformErrorCode,
  openPlatformErrorCodes,
} from '#shared/apps/open-platform.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import {
  localAuthorizationDiagnostic,
  readAuthorizationDiagnostic,
} from '#shared/rpc/authorization-diagnostic.ts';
import { OpenPlatformHttpError } from './http-client.ts';
import { isRefusal } from './launch-grants.ts';
import type { OpenPlatformSession } from './sessions.ts';

/** Who drives an operation, such as a page. */
export interface OperationOwner extends Term {
  readonly id: string;
}

interface AuthorizationPorts {
  readonly session: OpenPlatformSession;
  /** Forgets that the account could launch the application. */
  readonly clearLaunchGrant: (appId: string) => Promise<void>;
}

interface Deps {
  readonly openPorts: () => AuthorizationPorts;
  /** Ends the documents that act for the user in the name of the application. */
  readonly revokeDocuments: (appId: string, origin: string) => void;
  /** Throws unless the owner has prepared this installation for the application. */
  readonly assertInstallOperation: (
    operationId: string,
    appId: string,
    owner: OperationOwner,
  ) => void;
}

interface BeginRequest {
  readonly appId: string;
  readonly action: AuthorizationAction;
  /** The installation that needs the authorization. */
  readonly installId?: string;
}

interface Operation {
  readonly appId: string;
  readonly ownerId: string;
  readonly ports: AuthorizationPorts;
  view: AuthorizationView;
  busy: boolean;
  /** The decision that was sent, or is about to be. */
  confirmation?: AuthorizationChange;
  controller: AbortController;
  loading?: Promise<void>;
}

const maxOperations = 100;

/** Lets users decide what applications of the open platform may do for them. */
export class AppAuthorizationWorkflow {
  readonly #deps: Deps;
  readonly #operations = new Map<string, Operation>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Starts to load the authorization, which the user then confirms or withdraws. */
  begin({ appId, action, installId }: BeginRequest, owner: OperationOwner): AuthorizationView {
    if (installId !== undefined) this.#deps.assertInstallOperation(installId, appId, owner);
    const operation = this.#beginOperation(appId, action, owner, this.#deps.openPorts());
    return operation.view;
  }

  #beginOperation(
    appId: string,
    action: AuthorizationAction,
    owner: OperationOwner,
    ports: AuthorizationPorts,
  ): Operation {
    const operationId = randomUUID();
    for (const [id, earlier] of this.#operations) {
      if (earlier.busy) continue;
      const isReplaced = earlier.ownerId === owner.id && earlier.appId === appId;
      if (isReplaced || this.#operations.size >= maxOperations) this.#end(id);
    }
    const operation: Operation = {
      appId,
      ownerId: owner.id,
      ports,
      view: { operationId, action, state: 'loading', canRetry: false, executionUncertain: false },
      busy: false,
      controller: new AbortController(),
    };
    this.#operations.set(operationId, operation);
    const end = (): void => this.#end(operationId);
    ports.session.lease.signal.addEventListener('abort', end, {
      signal: operation.controller.signal,
    });
    operation.loading = this.#load(operation);
    return operation;
  }

  get(operationId: string, owner: OperationOwner): AuthorizationView {
    return this.#require(operationId, owner).view;
  }

  /** Sends the user's decision. It must be the one that the view asks for. */
  async submit(
    operationId: string,
    action: AuthorizationAction,
    owner: OperationOwner,
    emptyScopesOnly = false,
  ): Promise<AuthorizationView> {
    const operation = this.#require(operationId, owner);
    const { view, appId, ports, busy } = operation;
    const { authorization } = view;
    if (view.action !== action || view.state !== 'confirmation' || !authorization) {
      throw new OpenPlatformHttpError('confirmation_required');
    }
    const { authorization_state: state, configured_scopes: configured } = authorization;
    if (emptyScopesOnly && (state !== 'none' || configured.length > 0)) {
      throw new OpenPlatformHttpError('confirmation_required');
    }
    if (busy) throw new OpenPlatformHttpError('operation_in_progress');
    this.#assertExclusive(operation);
    operation.confirmation = ports.session.client.prepare(appId, action, authorization);
    await this.#write(operation);
    return operation.view;
  }

  /** Sends the decision again whose outcome is not known, or loads the authorization again. */
  async retry(operationId: string, owner: OperationOwner): Promise<AuthorizationView> {
    const operation = this.#require(operationId, owner);
    if (operation.busy) throw new OpenPlatformHttpError('operation_in_progress');
    if (!operation.view.canRetry) throw new OpenPlatformHttpError('confirmation_required');
    operation.controller = new AbortController();
    if (operation.confirmation) {
      this.#assertExclusive(operation);
      await this.#write(operation);
    } else {
      operation.loading = this.#load(operation);
      await operation.loading;
    }
    return { ...operation.view };
  }

  /** Withdraws the authorization of an application that is being removed. Returns the warnings. */
  async revokeForUninstall(appId: string, owner: OperationOwner): Promise<readonly string[]> {
    let lease = new Lease(owner);
    try {
      const ports = this.#deps.openPorts();
      lease = ports.session.lease.with(owner);
      const operation = this.#beginOperation(appId, 'revoke', owner, ports);
      const { operationId } = operation.view;
      await operation.loading;
      let { view } = operation;
      if (view.state === 'confirmation') view = await this.submit(operationId, 'revoke', owner);
      if (view.executionUncertain) view = await this.retry(operationId, owner);
      if (view.state === 'succeeded') return [];
      throw new OpenPlatformHttpError(view.error ?? 'authorization_unavailable');
    } catch {
      // A page that is gone, or another account, must not read that something is pending.
      lease.assertCurrent();
      return [AUTHORIZATION_REVOCATION_PENDING];
    }
  }

  async #load(operation: Operation): Promise<void> {
    const { appId, ports, controller } = operation;
    const { operationId, action } = operation.view;
    operation.busy = true;
    // What was seen before is not shown beside a failure.
    operation.view = {
      operationId,
      action,
      state: 'loading',
      canRetry: false,
      executionUncertain: false,
    };
    try {
      const authorization = await ports.session.client.read(appId, controller.signal);
      const isDone = action === 'revoke' && authorization.authorization_state === 'none';
      if (isDone) await this.#forget(operation);
      this.#show(operation, { authorization, state: isDone ? 'succeeded' : 'confirmation' });
    } catch (error) {
      this.#fail(operation, error, 'authorization-query');
    } finally {
      operation.busy = false;
    }
  }

  async #write(operation: Operation): Promise<void> {
    const { appId, ports, controller, confirmation } = operation;
    const { action } = operation.view;
    if (!confirmation) return;
    operation.busy = true;
    const { error: _error, diagnostic: _diagnostic, ...shown } = operation.view;
    operation.view = { ...shown, state: 'submitting', canRetry: false, executionUncertain: false };
    try {
      const { client } = ports.session;
      const authorization = await client.write(appId, action, confirmation, controller.signal);
      operation.confirmation = undefined;
      if (action === 'revoke') await this.#forget(operation);
      this.#show(operation, { authorization, state: 'succeeded' });
    } catch (error) {
      const status = error instanceof OpenPlatformHttpError ? error.status : undefined;
      const isDecided = isRefusal(status) || status === 401;
      if (isDecided) operation.confirmation = undefined;
      this.#fail(operation, error, action, !isDecided);
    } finally {
      operation.busy = false;
    }
  }

  /** Ends what the application could do on this computer in the name of the user. */
  async #forget({ appId, ports }: Operation): Promise<void> {
    await ports.clearLaunchGrant(appId);
    this.#deps.revokeDocuments(appId, ports.session.origin);
  }

  #show(operation: Operation, change: Partial<AuthorizationView>): void {
    operation.view = { ...operation.view, ...change };
  }

  #fail(operation: Operation, error: unknown, stage: string, executionUncertain = false): void {
    const code = appAuthorizationError(error);
    const isConflict = code === 'authorization_conflict';
    this.#show(operation, {
      state: isConflict ? 'conflict' : 'failed',
      error: code,
      diagnostic: localAuthorizationDiagnostic(error, stage),
      // After a conflict the user has to see the new state, so pages begin again.
      canRetry: !isConflict,
      executionUncertain,
    });
  }

  /** An application has one change at a time, whoever has begun it. */
  #assertExclusive(operation: Operation): void {
    const { appId, ports } = operation;
    const isTaken = [...this.#operations.values()].some(
      (other) =>
        other !== operation &&
        other.appId === appId &&
        other.ports.session.origin === ports.session.origin &&
        other.view.state === 'submitting',
    );
    if (isTaken) throw new OpenPlatformHttpError('operation_in_progress');
  }

  #require(operationId: string, owner: OperationOwner): Operation {
    const operation = this.#operations.get(operationId);
    if (operation?.ownerId !== owner.id) throw new OpenPlatformHttpError('operation_expired');
    operation.ports.session.lease.with(owner).assertCurrent();
    return operation;
  }

  #end(operationId: string): void {
    const operation = this.#operations.get(operationId);
    if (!operation) return;
    this.#operations.delete(operationId);
    operation.controller.abort();
  }
}

/** Returns the code under which pages explain a failure. */
export function appAuthorizationError(error: unknown): OpenPlatformErrorCode {
  const seen = new Set<unknown>();
  for (let level = error; isRecord(level) && !seen.has(level); level = level.cause) {
    seen.add(level);
    const code = findCode(errorCode(level)) ?? findCode(readAuthorizationDiagnostic(level)?.code);
    if (code) return code;
  }
  return 'authorization_unavailable';
}

function findCode(text: string | undefined): OpenPlatformErrorCode | undefined {
  return openPlatformErrorCodes.find((code) => code === text);
}
