import {
  captureLocalIdentityScope,
  getChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { ChannelStatus } from '#shared/im-channels/channels.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { DeliveryOutcome, FinalMessageRequest } from '../plugins/reply-records.ts';
import { ChannelConfigs } from '../configuration/channel-configs.ts';
import type { IdentityChannelConfigRepository } from '../configuration/config-repository.ts';
import type { ChannelStateRepository } from '../configuration/state-repository.ts';
import {
  captureIdentityChannelContext,
  type IdentityChannelContext,
  requireChannelScope,
  whenChannelScopeActive,
} from '../identity/channel-context.ts';
import type {
  ChannelConfig,
  ChannelPluginDefinition,
  ChannelStateStore,
} from '../plugins/channel-plugin.ts';
import type { ChannelPluginRegistry } from '../plugins/channel-plugin-registry.ts';
import { deliverFinal } from './final-delivery.ts';
import { createRuntimeHost, type RuntimeHostDeps } from './runtime-host.ts';
import { ChannelRuntimeManager } from './runtime-manager.ts';
import type { ChannelPhase } from './runtime-state.ts';
import { type StartDecisionDeps, StartDecisions } from './start-decisions.ts';

interface Deps extends StartDecisionDeps {
  plugins: ChannelPluginRegistry;
  configs: IdentityChannelConfigRepository;
  states: ChannelStateRepository;
  describeFailure: (error: unknown) => string;
  host: Omit<RuntimeHostDeps, 'saveConfigOnly' | 'openState'>;
  /** Called when a channel's status or settings have changed. */
  onChanged: (channelId: string) => void;
  /** Called after a channel has stopped. */
  onStopped?: (channelId: string, reason: string) => void;
  stopTimeoutMs?: number;
  now: () => number;
  random: () => number;
  log: CategoryLogger;
}

const pageStatuses: Record<ChannelPhase, ChannelStatus> = {
  unconfigured: 'unconfigured',
  stopped: 'stopped',
  starting: 'connecting',
  reconnecting: 'connecting',
  connected: 'connected',
  failed: 'failed',
};

/** What the inbound side and the chats of the channels need from the channel manager. */
export type ChannelAccess = Pick<
  ChannelManager,
  | 'getConfig'
  | 'getConfigRevision'
  | 'getPlugin'
  | 'getState'
  | 'getStatus'
  | 'mayRun'
  | 'sendFinal'
>;

/** The entry point of the rest of the application into the channels of the signed-in identity. */
export class ChannelManager {
  readonly #deps: Deps;
  readonly #runtimes: ChannelRuntimeManager;
  readonly #configs: ChannelConfigs;
  readonly #starts: StartDecisions;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#configs = new ChannelConfigs(deps);
    this.#starts = new StartDecisions(deps);
    const { host, onChanged, onStopped, stopTimeoutMs, now, random, log } = deps;
    this.#runtimes = new ChannelRuntimeManager({
      decideStart: (channelId) => this.#starts.decideStart(channelId),
      captureExecutionContext: (channelId, isGenerationCurrent) =>
        runWithChatIdentityScope(captureLocalIdentityScope(), () =>
          captureIdentityChannelContext(channelId, isGenerationCurrent, deps.configs),
        ),
      createHost: (start) =>
        createRuntimeHost(
          {
            ...host,
            saveConfigOnly: (channelId, config) => this.saveConfigOnly(channelId, config),
            openState: (channelId, scope) => deps.states.open(channelId, () => scope),
          },
          start,
        ),
      describeFailure: deps.describeFailure,
      onChanged,
      onStopped,
      stopTimeoutMs,
      now,
      random,
      log,
    });
  }

  /** Returns false if the plugin was refused. */
  register(plugin: ChannelPluginDefinition): boolean {
    if (!this.#deps.plugins.register(plugin)) return false;
    this.#runtimes.add(plugin);
    return true;
  }

  getPlugin(channelId: string): ChannelPluginDefinition | null {
    return this.#deps.plugins.get(channelId);
  }

  getRegisteredIds(): string[] {
    return this.#deps.plugins.listIds();
  }

  /** Returns undefined if there is none, or if it cannot be decrypted at the moment. */
  getConfig(channelId: string): ChannelConfig | undefined {
    return this.#configs.read(channelId);
  }

  /** Returns whether the channel is configured, enabled and allowed, or may be as far as its settings can be read. */
  mayRun(channelId: string): boolean {
    return this.#starts.mayRun(channelId);
  }

  /** Returns the number that increases with every change of the channel's config. */
  getConfigRevision(channelId: string): number {
    return this.#configs.getRevision(channelId);
  }

  /** Returns what the channel keeps between starts, for the identity of each call. */
  getState(channelId: string): ChannelStateStore {
    return this.#deps.states.open(channelId, requireChannelScope);
  }

  /** Stores the config and connects the channel with it. The channel's status tells how that ends. */
  async saveConfig(channelId: string, config: ChannelConfig): Promise<void> {
    await this.#configs.write(this.#requirePlugin(channelId), config);
    try {
      await this.restartChannel(channelId);
    } catch (error) {
      // The config is stored, and the channel tries again by itself.
      const data = { channelId, error: errorMessage(error) };
      this.#deps.log.warn('Failed to restart a channel with its new settings', data);
    }
  }

  /** Stores the config. A running channel goes on with the one that it was started with. */
  async saveConfigOnly(channelId: string, config: ChannelConfig): Promise<void> {
    await this.#configs.write(this.#requirePlugin(channelId), config);
    this.#adoptConfig(channelId);
  }

  /**
   * Stores what `change` makes of the latest config, unless it returns nothing. Nobody else can save in between. Throws
   * if the latest config cannot be decrypted, because it would be lost.
   */
  async updateConfigOnly(
    channelId: string,
    change: (config: ChannelConfig | undefined) => ChannelConfig | undefined,
  ): Promise<void> {
    await this.#configs.change(this.#requirePlugin(channelId), change);
    this.#adoptConfig(channelId);
  }

  /**
   * Throws `IDENTITY_CHANNEL_CONFIG_STALE` if the config was saved meanwhile, and `CHANNEL_DELETION_REFUSED` if the
   * platform's own clean-up does not allow it. Nothing is deleted then.
   */
  async deleteConfig(channelId: string): Promise<void> {
    const close = (): Promise<void> => this.stopChannel(channelId, 'config-deleted');
    try {
      await this.#configs.delete(channelId, this.getPlugin(channelId), {
        close,
        assertClosed: () => this.#runtimes.assertIdentityChannelStopped(channelId),
      });
    } catch (error) {
      const isRunning = this.#runtimes.getState(channelId)?.desiredRunning;
      if (!isRunning && this.getConfig(channelId)) {
        await this.startChannel(channelId, 'deletion-failed');
      }
      throw error;
    }
    // A start that came in between found the old config.
    await close();
    this.#deps.onChanged(channelId);
    this.#deps.log.info('Channel config deleted', { channelId, auxiliarySettings: 0 });
  }

  /** Starts the channels that are configured, enabled and allowed, unless they run already. */
  async startAll(reason = 'startup'): Promise<void> {
    const idle = this.getRegisteredIds().filter(
      (id) => !this.#runtimes.getState(id)?.desiredRunning,
    );
    await Promise.all(idle.map((id) => this.startChannel(id, reason)));
  }

  /** Stops the channels that the organisation no longer allows, and starts those that it allows again. */
  async reconcileWithPolicy(isCurrent = (): boolean => true): Promise<void> {
    if (!isCurrent()) return;
    const changed = this.getRegisteredIds().filter((id) => {
      const isRunning = this.#runtimes.getState(id)?.desiredRunning === true;
      return isRunning !== this.#starts.mayRun(id);
    });
    await settleAll(changed.map((id) => this.restartChannel(id, 'policy-change')));
  }

  /** Throws if a connection does not close, after all others are closed. */
  stopAll(reason: string): Promise<void> {
    return settleAll(this.getRegisteredIds().map((id) => this.stopChannel(id, reason)));
  }

  startChannel(channelId: string, reason: string): Promise<void> {
    return this.#runtimes.startChannel(channelId, reason);
  }

  stopChannel(channelId: string, reason: string): Promise<void> {
    return this.#runtimes.stopChannel(channelId, reason);
  }

  restartChannel(channelId: string, reason = 'config-change'): Promise<void> {
    return this.#runtimes.restartChannel(channelId, reason);
  }

  /** Connects channels early that wait for their next attempt, after a wake-up or when the network returns. */
  reconnectEarly(): void {
    this.#runtimes.reconnectEarly();
  }

  /** Returns whether a channel waits to be connected again. */
  hasFailedChannels(): boolean {
    return this.getRegisteredIds().some((id) => this.#runtimes.getState(id)?.phase === 'failed');
  }

  getStatus(channelId: string): ChannelStatus {
    const phase = this.#findRuntime(channelId)?.phase ?? 'unconfigured';
    if (phase !== 'stopped' && phase !== 'unconfigured') return pageStatuses[phase];
    return this.#starts.getIdlePhase(channelId);
  }

  getAllStatuses(): Record<string, ChannelStatus> {
    return Object.fromEntries(this.getRegisteredIds().map((id) => [id, this.getStatus(id)]));
  }

  /** Returns the latest error of every channel that has one. */
  getChannelErrors(): Record<string, string> {
    const errors = this.getRegisteredIds().flatMap((id) => {
      const error = this.#findRuntime(id)?.lastError;
      return error ? [[id, error]] : [];
    });
    return Object.fromEntries(errors) as Record<string, string>;
  }

  /** Sends a message into a conversation, after the sign-in has recovered. Failures are outcomes, not exceptions. */
  sendFinal(request: FinalMessageRequest): Promise<DeliveryOutcome> {
    const { channelId } = request.target;
    return deliverFinal(request, {
      plugin: this.getPlugin(channelId),
      run: async (work) => {
        await whenChannelScopeActive();
        return this.runWithChannelContext(channelId, work);
      },
      log: this.#deps.log,
    });
  }

  /** Runs work as the channel. Throws if the channel does not run, or runs for another identity. */
  runWithChannelContext<Result>(channelId: string, work: () => Result): Result {
    const running = this.#runtimes.getState(channelId);
    if (!running?.desiredRunning || !running.context) {
      throw new CodedError('IDENTITY_CHANNEL_GENERATION_STALE');
    }
    // A turn of the previous identity must not answer through the connection of the next one.
    assertSameScope(requireChannelScope(), running.context);
    return running.context.run(work);
  }

  /** Forgets the decrypted settings of the identity that leaves. */
  invalidateIdentityProjection(): void {
    this.#deps.configs.clearCache();
  }

  waitForIdentityShutdown(): Promise<void> {
    return this.#runtimes.waitForIdentityShutdown();
  }

  /** Returns the state of the caller's connection. That of the previous identity may not have closed yet. */
  #findRuntime(channelId: string): ReturnType<ChannelRuntimeManager['getState']> {
    const runtime = this.#runtimes.getState(channelId);
    const caller = getChatIdentityScope();
    const isForeign =
      caller && runtime?.context && !isSameIdentityScope(caller, runtime.context.scope);
    return isForeign ? undefined : runtime;
  }

  #adoptConfig(channelId: string): void {
    this.#runtimes.adoptConfig(channelId);
    this.#deps.onChanged(channelId);
  }

  #requirePlugin(channelId: string): ChannelPluginDefinition {
    const plugin = this.getPlugin(channelId);
    if (!plugin) throw new CodedError('CHANNEL_NOT_REGISTERED');
    return plugin;
  }
}

/** Waits for all, and throws what the first failed one has thrown. */
async function settleAll(tasks: Promise<void>[]): Promise<void> {
  await Promise.allSettled(tasks);
  await Promise.all(tasks);
}

function assertSameScope(scope: LocalIdentityScope, context: IdentityChannelContext): void {
  if (isSameIdentityScope(scope, context.scope)) return;
  throw new CodedError('IDENTITY_CHANNEL_GENERATION_STALE');
}
