import type { CapabilityResult } from '#main/lib/capabilities/capability.ts';

export type ChannelConfig = Record<string, unknown>;

/** How a service reports a device that waits for the user to scan a code. */
export interface RegistrationAnswer {
  client_id?: string;
  client_secret?: string;
  user_info?: { tenant_brand?: string };
  /** "authorization_pending" and "slow_down" mean that the user has not answered yet. */
  error?: string;
}

export interface SenderRequest {
  senderId?: string;
  senderStaffId?: string;
  conversationId?: string;
  conversationType?: string;
}

/** The set-up of a channel while its result is asked for. */
export interface StartedRegistration {
  /** Throws if the identity or the channel's settings have changed meanwhile. */
  check: () => void;
  /** Ends the registration, because its result is used. */
  consume: () => void;
  release: () => void;
}

/** What the messaging channels offer to agents. Their area implements it. */
export interface ImChannelServices {
  /** The ids of the channels that this installation has. */
  listChannelIds(): readonly string[];
  QR_SUPPORTED_CHANNELS: ReadonlySet<string>;
  PAIRING_SUPPORTED_CHANNELS: ReadonlySet<string>;
  isChannelHidden(channelId: string): boolean;
  getHiddenChannelError(channelId: string): string;
  /** Returns the refusal if the organisation's policy denies changes to the channel. */
  rejectPolicyDeniedAction(channelId: string): CapabilityResult | undefined;
  channelManager: {
    getPlugin(channelId: string): unknown;
    restartChannel(channelId: string): Promise<void>;
    getStatus(channelId: string): string;
    getConfig(channelId: string): ChannelConfig | undefined;
    saveConfig(channelId: string, config: ChannelConfig): Promise<void>;
  };
  pairingManager: {
    findPendingBindingKey(
      channelId: string,
      conversationId: string,
      senderId: string,
    ): string | undefined;
    /** Returns the name of the sender or group that waits for permission. */
    findPendingName(
      channelId: string,
      conversationId: string,
      senderId: string,
    ): string | undefined;
    computeBindingKey(
      conversationType: string,
      senderId: string,
      senderStaffId: string | undefined,
      conversationId: string,
    ): string;
    removePendingRequest(channelId: string, bindingKey: string): void;
    broadcastPendingPairingUpdated(): void;
    generatePairingCode(channelId: string): Promise<CapabilityResult>;
    approvePendingRequest(channelId: string, request: SenderRequest): Promise<CapabilityResult>;
  };
  /** Ties each code to the identity that has begun the set-up of the channel. */
  registrationCodes: {
    beginIdentityChannelRegistration(channelId: string): {
      register: (code: string, ttlSeconds: number) => void;
    };
    /** Throws `IDENTITY_QR_REGISTRATION_STALE` for a code that was not begun here or has expired. */
    acquireIdentityChannelRegistration(channelId: string, code: string): StartedRegistration;
  };
  registrations: {
    tambloRegistrationInit: (source: string) => Promise<{ nonce: string }>;
    tambloRegistrationBegin: (nonce: string) => Promise<{
      device_code: string;
      verification_uri_complete: string;
      pc_verification_uri_complete?: string;
      interval?: number;
      expires_in?: number;
    }>;
    tambloRegistrationPoll: (deviceCode: string) => Promise<RegistrationAnswer>;
    startRegistration: () => Promise<{
      success: boolean;
      verificationUrl?: string;
      deviceCode?: string;
      interval?: number;
      expireIn?: number;
      error?: string;
    }>;
    pollRegistration: (deviceCode: string) => Promise<RegistrationAnswer>;
    feishuRegistrationInit: (
      brand: string,
    ) => Promise<{ supported_auth_methods: readonly string[] }>;
    feishuRegistrationBegin: (brand: string) => Promise<{
      verification_uri_complete: string;
      device_code: string;
      interval?: number;
      expire_in?: number;
      expires_in?: number;
    }>;
    feishuRegistrationPoll: (deviceCode: string, brand: string) => Promise<RegistrationAnswer>;
  };
  weixin: {
    WEIXIN_DEFAULT_BASE_URL: string;
    collectLocalWeixinBotTokens(config: ChannelConfig | undefined): string[];
    fetchQRCode(request: {
      apiBaseUrl: string;
      localTokenList: string[];
    }): Promise<{ qrcode: string; qrcode_img_content: string }>;
    pollQRStatus(
      baseUrl: string,
      qrcode: string,
    ): Promise<{ status: string; bot_token?: string; baseurl?: string }>;
  };
  /** Returns a form of the secret that can be shown. */
  maskString: (secret: string) => string;
  refreshWecomMcpProvider(): Promise<void>;
}
