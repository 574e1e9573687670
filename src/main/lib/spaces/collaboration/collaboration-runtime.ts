import type { AuthManager } from '#main/auth/auth-manager.ts';
import type { DeviceGateway } from '#main/lib/device-sync/gateway/device-gateway.ts';
import type { SharedChannel } from '#main/lib/device-sync/gateway/shared-channel.ts';
import {
  type CollaborationDiagnostics,
  type ServiceReaders,
} from '#main/lib/observability/collaboration/collaboration-diagnostics.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { CountedLease } from '#shared/async/counted-lease.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope } from '#shared/identity.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import type { SpaceDevSession } from '../api/dev-session.ts';
import type { SpaceApi } from '../api/space-api.ts';
import { bindConnection, type CollaborationAccount } from './account-binding.ts';
import { createSpaceAgentInteractionService } from './agent-interaction.ts';
import type { CollaborationContext, CollaborationIdentity } from './collaboration-context.ts';
import { CollaborationService } from './collaboration-service.ts';
import type { CollaborationConfiguration } from './configuration.ts';
import type { ProtocolLogger } from './diagnostics/protocol-logger.ts';
import type { StabilityReport } from './diagnostics/stability-reporter.ts';
import { withCollaborationGatewayReady } from './gateway-readiness.ts';
import { followLiveChannel } from './live/live-channel.ts';
import type { SpacePushService } from './live/space-push-service.ts';
import { OutboxStore } from './outbox/outbox-store.ts';

type StartupPhase =
  | 'configured'
  | 'waiting-for-identity'
  | 'waiting-for-gateway'
  | 'active'
  | 'recovering'
  | 'disposed'
  | 'failed';

export interface RuntimeDeps {
  account: CollaborationAccount;
  accounts: Pick<AuthManager, 'getLocalIdentityStatus'>;
  configuration: CollaborationConfiguration;
  /** True if the configuration names no gateway that can be trusted. */
  isBlocked: boolean;
  /** True if a developer has decided whether the spaces are on. */
  isFrozen: boolean;
  isEnabled: () => boolean;
  getDevSession: () => SpaceDevSession | undefined;
  getVerifiedScope: () => SpaceScope | undefined;
  api: Pick<SpaceApi, 'requestSpaceApi' | 'assertSpaceScope'>;
  gateway: DeviceGateway;
  channel: SharedChannel;
  pushes: SpacePushService;
  diagnostics: Pick<CollaborationDiagnostics, 'recordStartup' | 'attachService'>;
  diagnosticReaders?: ServiceReaders;
  report: StabilityReport;
  log: ProtocolLogger;
  /** How long to wait for the gateway. Spaces also work without it, only slower. */
  gatewayPatienceMs?: number;
  pollMs?: number;
}

/**
 * Keeps the spaces of the signed-in identity in use while a page shows them or a message waits to be delivered. Everything
 * starts with the first of these, and ends with the identity.
 */
export class CollaborationRuntime {
  readonly service: CollaborationService;
  readonly pushes: SpacePushService;
  readonly log: ProtocolLogger;
  readonly #deps: RuntimeDeps;
  readonly #users = new CountedLease(() => this.update());
  #expected: CollaborationIdentity | null = null;
  #releaseGateway: Dispose | undefined;
  #detachDiagnostics: Dispose | undefined;
  #isDisposed = false;
  /** When pushes ceased to arrive. */
  #disconnectedAt: number | undefined;

  constructor(deps: RuntimeDeps) {
    this.#deps = deps;
    this.pushes = deps.pushes;
    this.log = deps.log;
    const { api, gateway, configuration, log, pollMs, isEnabled } = deps;
    const service = new CollaborationService({
      api,
      isEnabled,
      sendInteraction: createSpaceAgentInteractionService({
        readLease: () => gateway.getGatewayConnectionLease(),
        assertScope: (scope) => api.assertSpaceScope(scope),
      }),
      retryWindowMs: configuration.operationRetryWindowMs,
      pollMs,
      onActivated: (context) => this.#startContext(context),
      log,
    });
    this.service = withCollaborationGatewayReady<CollaborationIdentity, CollaborationService>(
      service,
      (isCurrent) => this.#waitForGateway(isCurrent),
      (owner) => isSameOwner(owner, this.#findOwner()),
      (error) => {
        // The next sign that somebody is signed in tries again.
        this.#expected = null;
        if (error === undefined) return;
        log.error('Failed to open the spaces', error);
        this.#recordStartupStatus('failed');
      },
    );
    this.#recordStartupStatus('configured');
  }

  get isRunning(): boolean {
    return !this.#isDisposed && this.#deps.isEnabled();
  }

  /** Returns whether the configuration keeps the spaces from being told of changes. */
  recoveryBlocked(): boolean {
    return this.#deps.isBlocked;
  }

  /** Keeps the spaces in use until disposed. */
  use(): Dispose {
    return this.#users.acquire();
  }

  /** Connects for the signed-in identity, or reads everything again if that is connected already. */
  reconcile(): void {
    if (!this.update()) this.service.onResume();
  }

  /** Returns whether another identity's spaces are in use from now on. */
  update(): boolean {
    const owner = this.#findWantedOwner();
    if (isSameOwner(owner, this.#expected)) return false;
    this.#expected = owner;
    // Before the identity changes, nothing may run for the former one any more.
    this.service.activate(null);
    if (!owner) {
      this.#releaseGateway?.();
      this.#releaseGateway = undefined;
      this.#recordStartupStatus('waiting-for-identity');
      return true;
    }
    this.#detachDiagnostics ??= this.#deps.diagnostics.attachService(
      this.service,
      this.#deps.diagnosticReaders,
    );
    this.#releaseGateway ??= this.#deps.gateway.requestConnection();
    this.#recordStartupStatus('waiting-for-gateway');
    this.service.activate(owner);
    return true;
  }

  /** Notes what the user sees whenever the window comes to the front. */
  attachWindow(window: ShellWindow): Dispose {
    return window.onFocusChanged((isFocused) => {
      const context = this.service.findContext();
      if (isFocused && context?.attention.noteFocus(window))
        context.notices.notify({ scopes: ['attention'] });
    });
  }

  /** Reconnects after a page has woken, for as long as `isCurrent` holds. */
  async recoverIdentity(isCurrent: () => boolean): Promise<void> {
    const account = bindConnection(this.#deps.account, isCurrent);
    this.#recordStartupStatus('recovering');
    await account.ensureFreshAccessTokenResult();
    if (!account.isIdentityCalibrated()) await account.bootstrap();
    if (isCurrent()) this.reconcile();
    if (this.service.findContext()) this.#recordStartupStatus('active', 'RESUMED');
  }

  /** Ends everything until the identity is confirmed again. */
  markAuthPending(): void {
    this.#expected = null;
    this.service.activate(null);
  }

  async stopIdentityRuntime(): Promise<void> {
    this.markAuthPending();
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    this.service.dispose();
    this.#releaseGateway?.();
    this.#detachDiagnostics?.();
    this.#recordStartupStatus('disposed');
  }

  #findOwner(): CollaborationIdentity | null {
    const { accounts, getVerifiedScope } = this.#deps;
    const scope = this.isRunning ? getVerifiedScope() : undefined;
    const { scope: identity } = accounts.getLocalIdentityStatus();
    return scope && identity ? { scope, identity } : null;
  }

  #findWantedOwner(): CollaborationIdentity | null {
    const owner = this.#findOwner();
    if (!owner || this.#users.isHeld) return owner;
    const isInUse = isSameOwner(owner, this.#expected);
    const { identityKey } = owner.identity;
    return isInUse || new OutboxStore(identityKey).hasUnsettled() ? owner : null;
  }

  #startContext(context: CollaborationContext): Dispose {
    const { gateway, channel, pushes, configuration, log, report } = this.#deps;
    const { appKey, syncDiscovery: discovery } = configuration;
    const { userId, orgId } = context.owner.scope;
    const stops: Dispose[] = [
      pushes.pushed.on((push) => context.notePush(push)),
      pushes.aligned.on(() => {
        context.attention.noteGap();
        this.service.onResume();
      }),
    ];
    const onLiveChanged = (isLive: boolean): void => {
      this.service.noteLive(isLive);
      if (!isLive) {
        this.#disconnectedAt = Date.now();
        return this.#recordStartupStatus('recovering');
      }
      if (this.#disconnectedAt !== undefined) {
        const durationMs = Date.now() - this.#disconnectedAt;
        void report('collaboration_reconnected', { durationMs });
        this.#disconnectedAt = undefined;
        this.#recordStartupStatus('active');
      }
      // Nobody has told this computer of the changes in between.
      pushes.requestAlignment('connected');
    };
    this.#disconnectedAt = undefined;
    if (discovery) {
      const connection = { userId, orgId, appKey, role: 'pc', discovery };
      const onEvent = pushes.receive.bind(pushes);
      stops.push(followLiveChannel({ gateway, channel, connection, onEvent, onLiveChanged, log }));
    }
    void context.outbox.settle();
    this.#recordStartupStatus('active');
    return () => disposeAll(stops);
  }

  async #waitForGateway(isCurrent: () => boolean): Promise<'ready' | 'cancelled'> {
    const { gateway, gatewayPatienceMs = 1000 } = this.#deps;
    if (gateway.isGatewaySdkAvailable() && !gateway.isGatewayConnected()) {
      await new Promise<void>((resolve) => {
        const finish = (): void => {
          clearTimeout(timer);
          stop();
          resolve();
        };
        const timer = setTimeout(finish, gatewayPatienceMs);
        const stop = gateway.onGatewayEvent(() => gateway.isGatewayConnected() && finish());
      });
    }
    return isCurrent() ? 'ready' : 'cancelled';
  }

  /** Notes a step for the diagnostics, which must not disturb it. */
  #recordStartupStatus(phase: StartupPhase, reason?: string): void {
    try {
      this.#deps.diagnostics.recordStartup({ phase, reason, ...this.#describe() });
    } catch (error) {
      this.log.debug('Failed to record the state of the spaces', { error: errorMessage(error) });
    }
  }

  #describe(): object {
    const { account, isFrozen: frozen, getDevSession } = this.#deps;
    const ownerCreated = this.#expected !== null;
    const connectionFailure = this.#disconnectedAt !== undefined && {
      reason: 'UNREACHABLE',
      changedFields: [],
      occurredAt: new Date(this.#disconnectedAt).toISOString(),
    };
    const common = { frozen, ownerCreated, ...(connectionFailure && { connectionFailure }) };
    const unknown = { identityCalibrated: null, officeEligible: null, contextReady: null };
    if (getDevSession()) return { ...common, ...unknown, devSession: true };
    const identityCalibrated = account.isIdentityCalibrated();
    const { target, orgId } = account.getActiveIdentity() ?? {};
    return {
      ...common,
      devSession: false,
      identityCalibrated,
      officeEligible: identityCalibrated && target === 'biz' && !!orgId?.trim(),
      contextReady: this.service.findContext() !== undefined,
    };
  }
}

function isSameOwner(a: CollaborationIdentity | null, b: CollaborationIdentity | null): boolean {
  if (!a || !b) return a === b;
  return (
    a.scope.userId === b.scope.userId &&
    a.scope.orgId === b.scope.orgId &&
    isSameIdentityScope(a.identity, b.identity)
  );
}
