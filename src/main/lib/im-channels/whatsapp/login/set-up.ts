import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { WhatsAppLoginProgress } from '#shared/im-channels/whatsapp-set-up.ts';
import { identityChannelConfigRepository } from '../../framework/configuration/channel-storage.ts';
import { captureIdentityChannelContext } from '../../framework/identity/channel-context.ts';
import type { ChannelManager } from '../../framework/runtime/channel-manager.ts';
import { getWhatsAppAuth } from '../account.ts';
import { ReachoutTimelocks } from '../auth/reachout-timelock.ts';
import { resolveCurrentProxyAgent } from '../connection/current-network.ts';
import { loadInstalledLibrary } from '../start-runtime.ts';
import { activeLogin } from './active-login.ts';
import { WhatsAppLogin } from './whatsapp-login.ts';

type Channels = Pick<ChannelManager, 'getConfig' | 'saveConfig' | 'startChannel' | 'stopChannel'>;

type LoginDeps = ConstructorParameters<typeof WhatsAppLogin>[0];

interface Deps {
  channels: Channels;
  login?: Partial<LoginDeps>;
}

const channelId = 'whatsapp';
/** A window in the background asks at least once a minute. */
const abandonedMs = 2 * 60_000;

/** Links an account and turns the channel on. */
export class WhatsAppSetUp {
  readonly #channels: Channels;
  readonly #login: WhatsAppLogin;
  readonly #captureExecution: LoginDeps['captureExecution'];
  /** The last steps of the login, from the moment in which the phone has confirmed it. */
  #completion: Promise<WhatsAppLoginProgress> | undefined;
  #abandonment: NodeJS.Timeout | undefined;

  constructor({ channels, login }: Deps) {
    const auth = getWhatsAppAuth();
    this.#channels = channels;
    this.#captureExecution =
      login?.captureExecution ??
      (() => captureIdentityChannelContext(channelId, () => true, identityChannelConfigRepository));
    this.#login = new WhatsAppLogin({
      auth,
      timelocks: new ReachoutTimelocks(auth.files),
      loadLibrary: loadInstalledLibrary,
      resolveProxyAgent: resolveCurrentProxyAgent,
      captureExecution: this.#captureExecution,
      log: createCategoryLogger('Channel:whatsapp'),
      ...login,
      releaseAccount: () => channels.stopChannel(channelId, 'login'),
      onConnected: (phone) => {
        this.#completion = this.#complete(phone);
      },
    });
    activeLogin.current = this.#login;
  }

  async start(): Promise<void> {
    this.#completion = undefined;
    this.#expectPoll();
    await this.#login.startWhatsAppLogin(this.#channels.getConfig(channelId)?.accountId);
  }

  /** Returns "connected" once the channel is turned on. */
  async poll(): Promise<WhatsAppLoginProgress> {
    this.#expectPoll();
    return this.#completion ?? this.#login.waitWhatsAppLogin();
  }

  /** Leaves the login, unless the phone has confirmed it. A channel that was on goes on. */
  async cancel(): Promise<void> {
    clearTimeout(this.#abandonment);
    if ((await this.#completion)?.status === 'connected') return;
    this.#login.cancelWhatsAppLogin();
    await this.#channels.startChannel(channelId, 'login-cancelled');
  }

  /** Cancels the login if the window was closed without doing so. */
  #expectPoll(): void {
    clearTimeout(this.#abandonment);
    const execution = this.#captureExecution();
    this.#abandonment = setTimeout(() => {
      if (execution.isCurrent()) this.cancel().catch(() => {});
    }, abandonedMs).unref();
  }

  async #complete(phone: string | undefined): Promise<WhatsAppLoginProgress> {
    try {
      await this.#login.closeLoginSocketAfterSuccess();
      const config = this.#channels.getConfig(channelId);
      const linked = { ...config, linked: true, phone, enabled: true };
      await this.#channels.saveConfig(channelId, linked);
      return { status: 'connected' };
    } catch (error) {
      return { status: 'failed', error: errorMessage(error) };
    }
  }
}

let setUp: WhatsAppSetUp | undefined;

export function getWhatsAppSetUp(channels: Channels): WhatsAppSetUp {
  setUp ??= new WhatsAppSetUp({ channels });
  return setUp;
}
