import { WebSocket } from 'ws';
import { getAccountServices } from '#main/auth/account-services.ts';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getAuthTokenService } from '#main/auth/auth-token-service.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { getCurrentProxySnapshot } from '#main/lib/network/proxy/proxy-snapshot.ts';
import { getWebSocketAgent } from '#main/lib/network/proxy/web-socket-agent.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { applicationProxyHeader } from '#shared/address-map.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { createExtensionPoint } from '#shared/profile/extension-point.ts';
import { HarmonyMicrophonePermission } from '../native/harmony-microphone.ts';
import { getVoiceObservations } from '../observation/observations.ts';
import { preparePolish } from '../polish/prepare-polish.ts';
import { getEnabledVoiceInputHotwords } from '../words/hotwords.ts';
import {
  accountStrategy,
  type AsrUserIdStrategy,
  getUserForAsrAuth,
  QuotaUsageStrategy,
} from './asr-auth.ts';
import { AsrSessions } from './asr-sessions.ts';
import { DictationService } from './dictation-service.ts';
import { bindToIdentity } from '#main/auth/bind-to-identity.ts';
import { getSpeechOrigin, getSpeechStatus } from './speech-server.ts';

const log = createCategoryLogger('VoiceInput');

const quotaUsageStrategy = new QuotaUsageStrategy({
  fetchQuotaUsage: async (token) =>
    (await getAccountServices().requests.fetchQuotaUsage(token)).usage,
  log,
});

const asrUserIdExtension = createExtensionPoint<AsrUserIdStrategy>(
  {
    key: 'voice.asrUserIdSource',
    configPath: 'voice.policy.asrUserIdSource',
    strategies: { account: accountStrategy, 'quota-usage': quotaUsageStrategy },
    defaultId: 'account',
  },
  AppProfile,
);

let service: DictationService | undefined;

/** Returns what pages dictate with. */
export function getDictationService(): DictationService {
  const microphone = new HarmonyMicrophonePermission({
    platform: process.platform,
    // The bridge belongs to the system's own browser, in which the application cannot run yet.
    callNative: undefined,
    log,
  });
  service ??= new DictationService({
    sessions: new AsrSessions({
      getOrigin: getSpeechOrigin,
      getUser: () =>
        getUserForAsrAuth({
          accounts: getAuthManagerV2(),
          tokens: getAuthTokenService(),
          userIds: asrUserIdExtension,
          log,
        }),
      openSocket,
      getHotwords: getEnabledVoiceInputHotwords,
      broadcastFailure: (failure) => desktopApiIpc.broadcast('asr:error', failure),
      track: (event) => trackingService.track(event),
      version: getApplicationVersion(),
      platform: process.platform,
      log,
    }),
    hasSpeechServer: async () => (await getSpeechStatus()).server !== null,
    prepareRecording: () => microphone.prepareRecording(),
    preparePolish,
    bindToIdentity,
    observations: getVoiceObservations(),
    log,
  });
  return service;
}

function openSocket(
  address: string,
  headers: Record<string, string>,
  handshakeTimeout: number,
): WebSocket {
  // The local service reaches the speech server through the user's proxy.
  if (getNetworkRuntime().describeHost(new URL(address)).isMapped)
    headers[applicationProxyHeader] = getCurrentProxySnapshot().proxyUrl ?? '';
  return new WebSocket(address, { agent: getWebSocketAgent(address), handshakeTimeout, headers });
}
