import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { IdentityChannelConfigRepository } from '../configuration/config-repository.ts';
import type { ChannelConfig } from '../plugins/channel-plugin.ts';
import type { ChannelPluginRegistry } from '../plugins/channel-plugin-registry.ts';

/** The settings to start with, or why the channel must not run. */
export type StartDecision =
  | { config: ChannelConfig }
  | { phase: 'unconfigured' | 'stopped'; reason?: string };

export interface StartDecisionDeps {
  plugins: Pick<ChannelPluginRegistry, 'get'>;
  configs: Pick<IdentityChannelConfigRepository, 'read'>;
  /** Returns why the product or the organisation keeps the channel from running, if it does. */
  getUnavailableReason: (channelId: string) => string | undefined;
}

/** Decides which channels run: those that are configured, enabled and allowed. */
export class StartDecisions {
  readonly #deps: StartDecisionDeps;

  constructor(deps: StartDecisionDeps) {
    this.#deps = deps;
  }

  /**
   * Throws if the settings cannot be read. They are those of the signed-in identity, even if a timer of an earlier
   * one asks.
   */
  decideStart(channelId: string): StartDecision {
    const { plugins, configs, getUnavailableReason } = this.#deps;
    const plugin = plugins.get(channelId);
    const stored = configs.read(captureLocalIdentityScope().identityKey, channelId);
    if (!plugin || !stored) return { phase: 'unconfigured' };
    const config = plugin.config.normalize(stored);
    if (!plugin.config.isConfigured(config)) return { phase: 'unconfigured' };
    if (!plugin.config.isEnabled(config)) return { phase: 'stopped' };
    const reason = getUnavailableReason(channelId);
    return reason ? { phase: 'stopped', reason } : { config };
  }

  /** A channel whose settings cannot be read tries again until they can. */
  mayRun(channelId: string): boolean {
    try {
      return 'config' in this.decideStart(channelId);
    } catch {
      return true;
    }
  }

  /** Returns the state of a channel that nobody has started. */
  getIdlePhase(channelId: string): 'unconfigured' | 'stopped' {
    try {
      const decision = this.decideStart(channelId);
      return 'phase' in decision ? decision.phase : 'stopped';
    } catch {
      // Channels also stop, and report it, while nobody is signed in.
      return 'unconfigured';
    }
  }
}
