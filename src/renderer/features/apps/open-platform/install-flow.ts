import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { type AppAccess, describeAppAccess, findNewAccess } from '#shared/apps/access.ts';
import {
  asksForNothingNew,
  type AuthorizationView,
  type InstallOperation,
} from '#shared/apps/open-platform.ts';
import { delay } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';

/** The application that the user installs, or whose access they withdraw. */
export interface FlowTarget {
  readonly appId: string;
  readonly name: string;
  readonly iconUrl?: string;
  readonly publisher?: string;
  readonly description?: string;
  /** The platform that the user has seen. */
  readonly origin?: string;
  /** What the installed version may do already. */
  readonly known?: readonly AppAccess[];
}

/** An application that is installed can lose its access to the account, and be allowed to use it again. */
type Mode = 'install' | 'revoke' | 'allow';
type State = 'loading' | 'working' | 'confirmation' | 'succeeded' | 'failed' | 'unknown';

interface Intent {
  readonly target: FlowTarget;
  readonly mode: Mode;
  phase: 'authorization' | 'installation';
  alive: boolean;
  busy: boolean;
  /** The id that the application's package is installed under. */
  packageId?: string;
  installation?: InstallOperation;
  authorization?: AuthorizationView;
  /** Set once the user's consent was sent. Resolves with its answer. */
  consent?: Promise<unknown>;
  /** The application had no access to the account before. */
  isFirstConsent?: boolean;
}

/** What the dialog shows. */
export interface FlowSnapshot {
  readonly target: FlowTarget;
  readonly mode: Mode;
  readonly phase: Intent['phase'];
  readonly state: State;
  /** An installation that needs no consent shows no dialog, unless something goes wrong. */
  readonly dialogVisible: boolean;
  readonly packageId?: string;
  readonly installation?: InstallOperation;
  readonly authorization?: AuthorizationView;
  readonly error?: string;
}

type Procedures = Pick<RpcApi, 'appAuthorization' | 'openPlatformApps'>;

interface Times {
  readonly authorizationPollMs: number;
  readonly authorizationTimeoutMs: number;
  readonly installationPollMs: number;
}

const defaultTimes: Times = {
  authorizationPollMs: 100,
  authorizationTimeoutMs: 60_000,
  installationPollMs: 300,
};

/** Takes the user through the consent that an application needs, and then through its installation. */
export class AppInstallAuthorizationFlow {
  readonly #rpc: Procedures;
  readonly #times: Times;
  readonly #changed = new Emitter();
  #intent: Intent | undefined;
  #snapshot: FlowSnapshot | undefined;

  readonly onChanged = this.#changed.on;

  constructor(rpc: Procedures, times: Partial<Times> = {}) {
    this.#rpc = rpc;
    this.#times = { ...defaultTimes, ...times };
  }

  /** Returns undefined while nothing is being installed or withdrawn. */
  readonly read = (): FlowSnapshot | undefined => this.#snapshot;

  async begin(target: FlowTarget, mode: Mode = 'install'): Promise<void> {
    const { state, target: shown } = this.#snapshot ?? {};
    const isSameApp = shown?.appId === target.appId;
    if (state === 'working' || (state === 'loading' && isSameApp)) return;
    if (state === 'unknown' && isSameApp && this.#intent?.mode === mode) return;
    await this.#start(target, mode);
  }

  /** Goes on after a failure, or after an outcome that nobody knows. */
  async retry(): Promise<void> {
    const intent = this.#intent;
    const state = this.#snapshot?.state;
    if (!intent || intent.busy || (state !== 'failed' && state !== 'unknown')) return;
    const { target, mode, phase, installation } = intent;
    const isPrepared = mode !== 'install' || installation !== undefined;
    if (phase === 'authorization' && isPrepared) await this.#recover(intent);
    else if (phase === 'installation' && state === 'unknown') await this.#install(intent);
    else await this.#start(target, mode);
  }

  /** The user agrees to what the dialog shows. */
  async confirm(): Promise<void> {
    const intent = this.#intent;
    if (!intent || intent.busy || this.#snapshot?.state !== 'confirmation') return;
    if (intent.phase === 'installation') await this.#install(intent, true);
    else await this.#authorize(intent, false);
  }

  /**
   * The user gives up. What has begun ends, and the application loses the access that it has just been given. Returns
   * undefined if there was nothing to end.
   */
  async cancel(): Promise<{ isInstalled: boolean; warnings: readonly string[] } | undefined> {
    const intent = this.#intent;
    this.close();
    await intent?.consent;
    if (!intent?.installation) return undefined;
    const { appId } = intent.target;
    const { operationId } = intent.installation;
    const withdraws = intent.isFirstConsent === true;
    return this.#rpc.openPlatformApps.cancel.mutate({ appId, operationId, withdraws });
  }

  /** Forgets the attempt. What the main process has begun already goes on there. */
  close(): void {
    if (this.#intent) this.#intent.alive = false;
    this.#intent = undefined;
    this.#snapshot = undefined;
    this.#changed.emit();
  }

  async #start(target: FlowTarget, mode: Mode): Promise<void> {
    this.close();
    const intent: Intent = { target, mode, phase: 'authorization', alive: true, busy: false };
    this.#intent = intent;
    this.#publish(intent, 'loading');
    await this.#run(intent, 'failed', async () => {
      if (mode === 'install') {
        const { appId, origin } = target;
        const request = { appId, ...(origin !== undefined && { expectedOrigin: origin }) };
        const installation = await this.#rpc.openPlatformApps.prepare.mutate(request);
        if (!intent.alive) return;
        intent.packageId = installation.detail.app.manifest_app_id;
        const { action, reason = 'installation_failed' } = installation.decision;
        if (action === 'none' || action === 'blocked') throw new Error(reason);
        intent.installation = installation;
      }
      await this.#beginAuthorization(intent);
    });
  }

  /** Runs a step of the attempt. What goes wrong is shown as the given state. */
  async #run(
    intent: Intent,
    failure: 'failed' | 'unknown',
    step: () => Promise<void>,
  ): Promise<void> {
    const isOuter = !intent.busy;
    intent.busy = true;
    try {
      await step();
    } catch (error) {
      this.#publish(intent, failure, errorMessage(error));
    } finally {
      if (isOuter) intent.busy = false;
    }
  }

  async #beginAuthorization(intent: Intent): Promise<void> {
    const { target, mode, installation } = intent;
    intent.authorization = await this.#rpc.appAuthorization.begin.mutate({
      appId: target.appId,
      ...(installation && { installId: installation.operationId }),
      action: mode === 'revoke' ? 'revoke' : 'approve',
    });
    await this.#poll(intent);
    await this.#present(intent);
  }

  async #poll(intent: Intent): Promise<void> {
    const { authorizationPollMs, authorizationTimeoutMs } = this.#times;
    const deadline = Date.now() + authorizationTimeoutMs;
    while (intent.alive && isPending(intent.authorization)) {
      await delay(authorizationPollMs);
      if (!intent.alive) return;
      if (Date.now() > deadline) throw new Error('request_timeout');
      const { operationId } = intent.authorization!;
      intent.authorization = await this.#rpc.appAuthorization.get.query({ operationId });
    }
  }

  /** Goes on without a question if there is nothing that the user has to decide. */
  async #present(intent: Intent): Promise<void> {
    const { alive, authorization: view, installation, mode, target } = intent;
    if (!alive) return;
    // There is nothing to withdraw, so the user can only want the opposite.
    if (mode === 'revoke' && view?.state === 'succeeded') return this.#start(target, 'allow');
    const action = installation?.decision.action;
    const authorization = view?.authorization;
    const access = installation ? describePackageAccess(installation) : [];
    const isQuiet =
      (action === 'install' || action === 'update') &&
      view?.state === 'confirmation' &&
      findNewAccess(access, intent.target.known ?? []).length === 0 &&
      authorization !== undefined &&
      (authorization.configured_scopes.length === 0 || asksForNothingNew(authorization));
    if (isQuiet) await this.#authorize(intent, true);
    else this.#project(intent);
  }

  #project(intent: Intent): void {
    const { authorization: view } = intent;
    if (!view) return;
    const { state, error, executionUncertain } = view;
    if (error === 'scope_metadata_unavailable' || executionUncertain) {
      this.#publish(intent, 'unknown', error);
    } else if (state === 'confirmation' || state === 'succeeded') {
      this.#publish(intent, state);
    } else {
      this.#publish(intent, 'failed', error ?? 'authorization_unavailable');
    }
  }

  async #authorize(intent: Intent, emptyScopesOnly: boolean): Promise<void> {
    await this.#run(intent, 'unknown', async () => {
      this.#publish(intent, 'working');
      const { authorization: view, mode } = intent;
      if (!view) throw new Error('operation_expired');
      const { operationId, authorization } = view;
      if (mode === 'install' && authorization && asksForNothingNew(authorization)) {
        await this.#install(intent);
        return;
      }
      const { approve, revoke } = this.#rpc.appAuthorization;
      if (mode === 'revoke') {
        intent.authorization = await revoke.mutate({ operationId });
      } else {
        const request = { operationId, ...(emptyScopesOnly && { emptyScopesOnly }) };
        const answer = approve.mutate(request);
        intent.isFirstConsent = authorization?.authorization_state === 'none';
        intent.consent = answer.catch(() => undefined);
        intent.authorization = await answer;
      }
      await this.#poll(intent);
      await this.#afterAuthorization(intent);
    });
  }

  async #afterAuthorization(intent: Intent): Promise<void> {
    if (!intent.alive) return;
    const isGranted = intent.authorization?.state === 'succeeded' && intent.mode === 'install';
    if (isGranted) await this.#install(intent);
    else this.#project(intent);
  }

  async #recover(intent: Intent): Promise<void> {
    await this.#run(intent, 'unknown', async () => {
      this.#publish(intent, 'working');
      const { appAuthorization } = this.#rpc;
      const { operationId } = intent.authorization ?? {};
      if (operationId === undefined) {
        await this.#beginAuthorization(intent);
        return;
      }
      intent.authorization = await appAuthorization.get.query({ operationId });
      await this.#poll(intent);
      if (!intent.alive) return;
      if (intent.authorization.state === 'conflict') {
        await this.#beginAuthorization(intent);
        return;
      }
      if (intent.authorization.canRetry) {
        intent.authorization = await appAuthorization.retry.mutate({ operationId });
        await this.#poll(intent);
      }
      if (intent.authorization.state === 'confirmation') await this.#present(intent);
      else await this.#afterAuthorization(intent);
    });
  }

  /** Installs the application, or finds out how its installation has ended. */
  async #install(intent: Intent, confirmManifest = false): Promise<void> {
    await this.#run(intent, 'unknown', async () => {
      if (!intent.alive || !intent.installation) return;
      intent.phase = 'installation';
      this.#publish(intent, 'working');
      const { operationId, decision } = intent.installation;
      const { start, get } = this.#rpc.openPlatformApps;
      intent.installation = await start.mutate({
        operationId,
        // The dialog has said so.
        confirmReplacement: decision.action === 'replace',
        confirmManifest,
      });
      while (intent.alive && ['downloading', 'installing'].includes(intent.installation.state)) {
        await delay(this.#times.installationPollMs);
        intent.installation = await get.query({ operationId });
      }
      const { state, error = 'installation_failed' } = intent.installation;
      if (state === 'succeeded') this.#publish(intent, 'succeeded');
      else if (state === 'manifest_confirmation') this.#publish(intent, 'confirmation');
      else this.#publish(intent, 'failed', error);
    });
  }

  /** An attempt that was closed or replaced changes nothing any more. */
  #publish(intent: Intent, state: State, error?: string): void {
    if (this.#intent !== intent || !intent.alive) return;
    const { target, mode, phase, packageId, installation, authorization } = intent;
    const needsUser = state === 'confirmation' || state === 'unknown' || state === 'failed';
    this.#snapshot = {
      target,
      mode,
      phase,
      state,
      dialogVisible: this.#snapshot?.dialogVisible === true || mode !== 'install' || needsUser,
      ...(packageId !== undefined && { packageId }),
      ...(installation && { installation }),
      ...(authorization && { authorization }),
      ...(error !== undefined && { error }),
    };
    this.#changed.emit();
  }
}

/** Returns what the package may do. A web application has none. */
export function describePackageAccess({
  manifest,
  toolPageServers,
  detail,
}: InstallOperation): AppAccess[] {
  const { launch } = detail;
  const declared = launch.mode === 'package' ? parseJson(launch.manifest) : undefined;
  return describeAppAccess(manifest ?? declared, toolPageServers);
}

function isPending(view: AuthorizationView | undefined): boolean {
  return view?.state === 'loading' || view?.state === 'submitting';
}
