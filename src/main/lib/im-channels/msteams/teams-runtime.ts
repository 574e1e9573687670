import { t } from '#main/lib/desktop/language.ts';
import { getMachineId } from '#main/lib/observability/machine-id.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import { CodedError } from '#shared/errors.ts';
import type { PermissionAction } from '#shared/im-channels/channels.ts';
import { toTrimmedText } from '#shared/json.ts';
import { loadTeamsBotPassword } from '../credentials/channel-credentials.ts';
import type { PermissionCardRequest } from '../framework/platform-adapter/permission-card.ts';
import type { PlatformRuntime } from '../framework/platform-adapter/platform-messaging.ts';
import type {
  ChannelSendResult,
  SendReplyParams,
} from '../framework/platform-adapter/send-reply.ts';
import type { ChannelRuntimeContext, PermissionCard } from '../framework/plugins/channel-plugin.ts';
import { assertDeliverableFile } from '../framework/media/deliverable-files.ts';
import { getDovriAuthToken } from './gateway/account-token.ts';
import type { BotCredentials } from './gateway/frames.ts';
import { resolveGatewayAddress } from './gateway/gateway-address.ts';
import { TeamsGatewayApi } from './gateway/gateway-api.ts';
import { TeamsWsClient, type TeamsWsStatus } from './gateway/teams-ws-client.ts';
import type { TeamsGroupHistory } from './inbound/group-history.ts';
import { RecentTeamsMessages } from './inbound/quotes.ts';
import { TeamsIngress, type TeamsPairings } from './inbound/teams-ingress.ts';
import { type Offer, TeamsFileSender } from './replies/file-sender.ts';
import { type SentCard, TeamsPermissionCards } from './replies/permission-cards.ts';
import { TeamsReplySender } from './replies/reply-sender.ts';

const longestGoodbyeMs = 1000;

/** What goes on after a reconnect. */
export interface OngoingRequests {
  cards: Map<string, SentCard>;
  offers: Map<string, Offer>;
}

export interface TeamsRuntimeOptions {
  pairings: () => TeamsPairings;
  loadPassword?: typeof loadTeamsBotPassword;
  getAccountToken?: typeof getDovriAuthToken;
  getInstanceId?: () => string;
  reconnectBaseDelayMs?: number;
}

/** The connection to the gateway while the channel runs. */
export class TeamsRuntime implements PlatformRuntime {
  readonly #context: ChannelRuntimeContext;
  readonly #api: TeamsGatewayApi;
  readonly #client: TeamsWsClient;
  readonly #ingress: TeamsIngress;
  readonly #sender: TeamsReplySender;
  readonly #cards: TeamsPermissionCards;
  readonly #instanceId: string;
  #sessionToken: string;

  private constructor(
    context: ChannelRuntimeContext,
    api: TeamsGatewayApi,
    session: { token: string; credentials: BotCredentials; instanceId: string },
    { pairings, reconnectBaseDelayMs }: TeamsRuntimeOptions,
    { cards, offers }: OngoingRequests,
  ) {
    const { log, fetch, channelId } = context;
    const { credentials, instanceId } = session;
    this.#context = context;
    this.#api = api;
    this.#sessionToken = session.token;
    this.#instanceId = instanceId;
    const getSessionToken = (): string => this.#sessionToken;
    this.#client = new TeamsWsClient({
      url: `${api.baseUrl.replace(/^http/, 'ws')}/v1/ws`,
      gatewaySessionToken: session.token,
      credentials,
      instanceId,
      log,
      refreshSessionToken: async () => (this.#sessionToken = await api.openSession()),
      onStatus: (...status) => this.#report(...status),
      onDelivery: (delivery) => context.whenActive(() => this.#ingress.handle(delivery)),
      reconnectBaseDelayMs,
    });
    const client = this.#client;
    const recent = new RecentTeamsMessages();
    const files = new TeamsFileSender({ client, api, getSessionToken, fetch }, offers);
    this.#cards = new TeamsPermissionCards({ client, log }, cards);
    this.#sender = new TeamsReplySender({
      client,
      files,
      recent,
      log,
      assertDeliverable: (file, { sourceSubChatId: subChatId }) =>
        context.run(() => assertDeliverableFile(file, { subChatId, channelId })),
    });
    this.#ingress = new TeamsIngress({
      context,
      client,
      cards: this.#cards,
      files,
      recent,
      pairings,
      gatewayOrigin: new URL(api.baseUrl).origin,
      getSessionToken,
    });
  }

  /** Connects to the gateway. Throws a text for the user if that needs something from them. */
  static async start(
    context: ChannelRuntimeContext,
    options: TeamsRuntimeOptions,
    ongoing: OngoingRequests,
  ): Promise<TeamsRuntime> {
    const { config, fetch, log, signal } = context;
    const { loadPassword = loadTeamsBotPassword, getAccountToken = getDovriAuthToken } = options;
    const instanceId = (options.getInstanceId ?? getMachineId)();
    const appPassword = await loadPassword();
    if (!appPassword) throw new CodedError('TEAMS_PASSWORD_MISSING');
    const credentials = {
      appId: toTrimmedText(config.appId),
      tenantId: toTrimmedText(config.credentialTenantId) || toTrimmedText(config.tenantId),
      appPassword,
    };
    const baseUrl = resolveGatewayAddress(config.gatewayUrl);
    const api = new TeamsGatewayApi({ baseUrl, instanceId, getAccountToken, fetch, log });
    const token = await untilAborted(api.openSession(), signal);
    const session = { token, credentials, instanceId };
    const runtime = new TeamsRuntime(context, api, session, options, ongoing);
    try {
      await untilAborted(runtime.#client.start(), signal);
    } catch (error) {
      await runtime.stop();
      throw error;
    }
    return runtime;
  }

  get history(): TeamsGroupHistory {
    return this.#ingress.history;
  }

  async stop(): Promise<void> {
    this.#client.stop();
    const ended = this.#api.unregisterFromTeamsGateway(this.#instanceId, this.#sessionToken);
    // Another identity's channels wait for this one.
    await waitAtMost(longestGoodbyeMs, ended);
  }

  sendReply(params: SendReplyParams): Promise<ChannelSendResult> {
    return this.#sender.send(params);
  }

  sendPermissionCard(request: PermissionCardRequest): Promise<PermissionCard | null> {
    return this.#cards.sendPermissionCard(request);
  }

  updatePermissionCard(
    { outTrackId }: PermissionCard,
    result: PermissionAction | 'expired',
  ): Promise<void> {
    return this.#cards.settle(outTrackId, result);
  }

  #report(status: TeamsWsStatus, detail?: string): void {
    const report: ChannelRuntimeContext['report'] = (...reported) =>
      this.#context.report(...reported);
    if (status === 'registered') report('connected');
    else if (status === 'connecting') report('connecting');
    else if (status === 'failed') {
      report('failed', t('channels.teams.error.offline', { reason: detail ?? status }));
    } else if (detail === 'BOT_ALREADY_CLAIMED') {
      // Two computers that go on trying would take the bot from each other.
      report('failed', t('channels.teams.error.claimed'), { needsUser: true });
    } else report('failed', t('channels.teams.error.refused'));
  }
}
