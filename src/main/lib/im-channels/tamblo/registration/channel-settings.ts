import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { AccessPolicy } from '#shared/im-channels/channels.ts';
import { IM_CHANNEL_EVENTS } from '#shared/tracking-events/im-channels.ts';
import { isMaskedSecret, maskSecret } from '../../framework/configuration/config-facet.ts';
import type { ChannelRegistrations } from '../../framework/configuration/registrations.ts';
import type { ChannelManager } from '../../framework/runtime/channel-manager.ts';
import { readTambloConfig } from '../channel-config.ts';
import type { TambloChannelId } from '../plugin.ts';
import {
  globalRegistration,
  openRegistration,
  registrationDefaults,
  registrationSource,
  type TambloRegistrationClient,
} from './registration-client.ts';

/** The settings as pages see them. */
export interface TambloSettings {
  enabled: boolean;
  clientId: string;
  /** Masked. Sent back, it stands for the secret that the application knows. */
  clientSecret: string;
  accessPolicy: AccessPolicy;
}

export type TambloRegistrationState =
  | { status: 'waiting'; pollInterval?: number }
  | { status: 'expired' | 'denied' }
  | { status: 'confirmed'; clientId: string; clientSecret: string };

interface RegisteredRobot {
  scope: LocalIdentityScope;
  clientId: string;
  clientSecret: string;
}

interface Deps {
  channelManager: Pick<ChannelManager, 'getConfig' | 'saveConfig'>;
  registrations: Pick<
    ChannelRegistrations,
    'beginIdentityChannelRegistration' | 'acquireIdentityChannelRegistration'
  >;
  clientFor?: (channelId: TambloChannelId) => TambloRegistrationClient;
}

/** Sets up the channels of the Tamblo family. Secrets stay in the main process. */
export class TambloChannelSettings {
  readonly #deps: Deps;
  /** Robots whose registration has ended, until they are saved. */
  readonly #registered = new Map<TambloChannelId, RegisteredRobot>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  read(channelId: TambloChannelId): TambloSettings | null {
    const config = this.#deps.channelManager.getConfig(channelId);
    if (!config) return null;
    const { enabled, clientId, clientSecret, accessPolicy } = readTambloConfig(config);
    return { enabled, clientId, clientSecret: maskSecret(clientSecret), accessPolicy };
  }

  /** Throws `TAMBLO_SECRET_MISSING` if a masked secret stands for none that is known. */
  async save(channelId: TambloChannelId, input: TambloSettings): Promise<{ success: true }> {
    const { channelManager } = this.#deps;
    const stored = channelManager.getConfig(channelId);
    const event = { channel_id: channelId, has_existing_config: stored !== undefined };
    try {
      const clientSecret = isMaskedSecret(input.clientSecret)
        ? this.#findSecret(channelId, input.clientId)
        : input.clientSecret;
      // A robot code belongs to the application that it was entered for.
      const { robotCode, ...kept } = stored ?? {};
      const isSameRobot = stored?.clientId === input.clientId && robotCode !== undefined;
      await channelManager.saveConfig(channelId, {
        ...kept,
        ...(isSameRobot && { robotCode }),
        ...input,
        clientSecret,
      });
    } catch (error) {
      const event_type = IM_CHANNEL_EVENTS.CONFIG_SAVE_FAILED;
      trackingService.track({ ...event, event_type, error: errorMessage(error) });
      throw error;
    }
    const event_type = IM_CHANNEL_EVENTS.CONFIG_SAVE_SUCCESS;
    const auth_method = this.#registered.delete(channelId) ? 'qr' : 'manual';
    trackingService.track({ ...event, event_type, auth_method });
    return { success: true };
  }

  /** Starts a registration and returns the address that the user opens by scanning it as a code. */
  async startRegistration(channelId: TambloChannelId): Promise<{
    verificationUrl: string;
    deviceCode: string;
    /** In seconds, like `expireIn`. */
    pollInterval: number;
    expireIn: number;
  }> {
    this.#registered.delete(channelId);
    const registration = this.#deps.registrations.beginIdentityChannelRegistration(channelId);
    const client = this.#clientFor(channelId);
    const { nonce } = await client.init(registrationSource);
    const begun = await client.begin(nonce);
    const { device_code: deviceCode, verification_uri_complete: verificationUrl } = begun;
    const expireIn = begun.expires_in ?? registrationDefaults.expiresIn;
    registration.register(deviceCode, expireIn);
    const pollInterval = begun.interval ?? registrationDefaults.interval;
    return { verificationUrl, deviceCode, pollInterval, expireIn };
  }

  async pollRegistration(
    channelId: TambloChannelId,
    deviceCode: string,
  ): Promise<TambloRegistrationState> {
    const { registrations } = this.#deps;
    const registration = registrations.acquireIdentityChannelRegistration(channelId, deviceCode);
    try {
      const scope = requireChatIdentityScope();
      const answer = await this.#clientFor(channelId).poll(deviceCode);
      registration.check();
      const { client_id: clientId, client_secret: clientSecret, error } = answer;
      if (clientId && clientSecret) {
        registration.consume();
        this.#registered.set(channelId, { scope, clientId, clientSecret });
        return { status: 'confirmed', clientId, clientSecret: maskSecret(clientSecret) };
      }
      if (error === 'expired_token') return { status: 'expired' };
      if (error === 'access_denied') return { status: 'denied' };
      if (error !== 'slow_down') return { status: 'waiting' };
      return { status: 'waiting', pollInterval: registrationDefaults.interval * 2 };
    } finally {
      registration.release();
    }
  }

  #findSecret(channelId: TambloChannelId, clientId: string): string {
    const registered = this.#registered.get(channelId);
    const isOurs = registered && isSameIdentityScope(registered.scope, requireChatIdentityScope());
    if (isOurs && registered.clientId === clientId) return registered.clientSecret;
    const stored = readTambloConfig(this.#deps.channelManager.getConfig(channelId) ?? {});
    if (stored.clientId === clientId && stored.clientSecret) return stored.clientSecret;
    throw new CodedError('TAMBLO_SECRET_MISSING');
  }

  #clientFor(channelId: TambloChannelId): TambloRegistrationClient {
    const { clientFor } = this.#deps;
    if (clientFor) return clientFor(channelId);
    return channelId === 'tamblo-global' ? globalRegistration : openRegistration;
  }
}
