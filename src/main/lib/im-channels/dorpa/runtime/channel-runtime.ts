import { t } from '#main/lib/desktop/language.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { PermissionAction } from '#shared/im-channels/channels.ts';
import { toDeliveryOutcome } from '../../delivery-commands/delivery-outcome.ts';
import type {
  DeliveryRequest,
  PlatformSendAcknowledgement,
  RuntimeDeliveryCommand,
  RuntimeOperation,
} from '../../delivery-commands/runtime-delivery-command.ts';
import { toCommand } from '../../delivery-commands/to-command.ts';
import { RecentResults } from '../../framework/platform-adapter/recent-results.ts';
import type {
  ChannelRuntimeContext,
  PermissionCard,
} from '../../framework/plugins/channel-plugin.ts';
import { assertDeliverableFile } from '../../framework/media/deliverable-files.ts';
import { registerPermissionCardDelivery } from '../../framework/platform-adapter/permission-card-deliveries.ts';
import type {
  DeliveryOutcome,
  PermissionPresentation,
} from '../../framework/plugins/reply-records.ts';
import { defaultTambloEndpoints, type TambloEndpoints } from '../../tamblo/api/endpoints.ts';
import { jsonRequest } from '../../tamblo/api/json-request.ts';
import type { TambloRequest } from '../../tamblo/api/requests.ts';
import { defaultCardTemplateId } from '../../tamblo/cards/ai-card.ts';
import { createPermissionCard, updatePermissionCard } from '../../tamblo/cards/permission-card.ts';
import type { ToolCardContext } from '../../tamblo/cards/tool-progress-cards.ts';
import { readTambloConfig } from '../../tamblo/channel-config.ts';
import { downloadImageUrl } from '../../tamblo/media/message-files.ts';
import { readReplyContext, userIdOf } from '../../tamblo/runtime/reply-context.ts';
import type { DorpaGateway } from '../gateway/dorpa-gateway.ts';
import { createPushConnection } from '../gateway/push-connection.ts';
import { extractNetworkCause } from '../../framework/platform-adapter/network-cause.ts';
import { DorpaMessageDelivery } from './message-delivery.ts';
import { PermissionNotice, readPermissionDenial } from './permission-notice.ts';
import { PushedMessageHandler } from './pushed-messages.ts';
import { createDorpaTambloFetch } from './tamblo-fetch.ts';
import { sendWelcomeMessage } from './welcome-message.ts';

const dorpaCardTemplateId = defaultCardTemplateId;

interface Options {
  context: ChannelRuntimeContext;
  gateway: DorpaGateway;
  /** Replaces the platform's addresses in tests. */
  endpoints?: TambloEndpoints;
}

/** The running staff robot: its connection to the gateway, and the answers in its name. */
export class DorpaChannelRuntime {
  readonly #options: Options;
  readonly #request: TambloRequest;
  readonly #connection: ReturnType<typeof createPushConnection>;
  readonly #delivery: DorpaMessageDelivery;
  readonly #permissionNotice: PermissionNotice;
  readonly #delivered = new RecentResults<PlatformSendAcknowledgement>();
  /** Two quick messages of a new employee get one welcome. */
  readonly #welcomes = new KeyedMutex();
  #activeRobotCode?: string;

  constructor(options: Options) {
    this.#options = options;
    const { context, gateway, endpoints } = options;
    const { log, signal } = context;
    const request = createDorpaTambloFetch({ endpoints, log, signal });
    this.#request = request;
    this.#permissionNotice = new PermissionNotice({
      getAccessToken: () => gateway.getAccessToken(),
      getRobotCode: () => this.#activeRobotCode,
      request,
      endpoints,
      log,
    });
    this.#delivery = new DorpaMessageDelivery({
      buildCardContext: (command) => this.#buildCardContext(command),
      endpoints,
      assertDeliverable: (file, subChatId) =>
        assertDeliverableFile(file, { subChatId, channelId: 'dorpa' }),
      log,
    });
    const handler = new PushedMessageHandler({
      context,
      download: (code, fileName) => this.#download(code, fileName),
      forgetSession: () => gateway.forget(),
      welcome: (staffId) => void this.#welcome(staffId),
    });
    this.#connection = createPushConnection({
      gateway,
      onMessage: (message) => context.whenActive(() => handler.handle(message)),
      report: (status) => context.report(status),
      log,
    });
  }

  /** Throws an error with the reason for the user if the robot can't be reached. */
  async start(): Promise<void> {
    try {
      await untilAborted(this.#connect(), this.#options.context.signal);
    } catch (error) {
      this.stop();
      const reason = extractNetworkCause(error);
      throw new Error(t('channels.dorpa.error.unreachable', { reason }), { cause: error });
    }
  }

  async #connect(): Promise<void> {
    const { gateway, context } = this.#options;
    const problem = await findProblem(gateway);
    if (problem) {
      context.report('failed', problem.text, problem);
      return;
    }
    const { robotCode } = await gateway.ensureGatewaySession();
    this.#activeRobotCode = robotCode;
    await this.#connection.connect();
  }

  stop(): void {
    this.#activeRobotCode = undefined;
    this.#connection.stop();
  }

  async send(request: DeliveryRequest, operation: RuntimeOperation): Promise<DeliveryOutcome> {
    const { conversationId } = request.target;
    const acknowledgement = await this.deliver(toCommand(request, operation, true));
    const id = request.logicalMessageId ?? conversationId;
    return toDeliveryOutcome('dorpa', id, conversationId, acknowledgement);
  }

  /** Performs a command. Failures of the platform are part of the answer. */
  async deliver(command: RuntimeDeliveryCommand): Promise<PlatformSendAcknowledgement> {
    const { operation, logicalMessageId, presentation } = command;
    const isFinal = operation === 'send-final' && presentation.kind !== 'tool-progress';
    const key = isFinal ? logicalMessageId : undefined;
    const earlier = this.#delivered.get(key);
    if (earlier) return earlier;
    try {
      const acknowledgement =
        presentation.kind === 'permission'
          ? await this.#askPermission(command, presentation)
          : await this.#delivery.deliverDorpaMessage(command);
      if (acknowledgement.accepted) this.#delivered.set(key, acknowledgement);
      return acknowledgement;
    } catch (error) {
      return { accepted: false, error: errorMessage(error) };
    }
  }

  async updatePermissionCard(
    { outTrackId }: PermissionCard,
    action: PermissionAction | 'expired',
  ): Promise<void> {
    const accessToken = await this.#options.gateway.getAccessToken();
    const { log } = this.#options.context;
    await updatePermissionCard({ outTrackId, accessToken, action, log, request: this.#request });
  }

  /** Asks the employee by a card. Returns null if the platform refuses it. */
  async sendDorpaPermissionCard(
    question: PermissionPresentation,
    command: Pick<RuntimeDeliveryCommand, 'replyContext'>,
  ): Promise<PermissionCard | null> {
    const { gateway, context } = this.#options;
    const { log } = context;
    try {
      const accessToken = await gateway.getAccessToken();
      const robotCode = this.#activeRobotCode;
      if (!robotCode) {
        log.warn('Cannot send Tiroo permission card without an active runtime robot');
        return null;
      }
      const card = await createPermissionCard({
        target: { type: 'user', userId: userIdOf(readReplyContext(command.replyContext)) },
        accessToken,
        robotCode,
        question,
        log,
        request: this.#request,
      });
      return card ?? null;
    } catch (error) {
      log.warn('Failed to send dorpa permission card', error);
      return null;
    }
  }

  async #askPermission(
    command: RuntimeDeliveryCommand,
    presentation: PermissionPresentation,
  ): Promise<PlatformSendAcknowledgement> {
    const card = await this.sendDorpaPermissionCard(presentation, command);
    if (!card) return { accepted: false, error: 'Permission card delivery failed' };
    registerPermissionCardDelivery('dorpa', presentation.requestId, card);
    return { accepted: true, platformMessageId: card.outTrackId, state: 'sent' };
  }

  async #buildCardContext({
    conversationId,
    replyContext,
  }: RuntimeDeliveryCommand): Promise<ToolCardContext | undefined> {
    const { gateway, context } = this.#options;
    const { log } = context;
    const robotCode = this.#activeRobotCode;
    if (!robotCode) {
      log.warn('buildCardContext: no robotCode available, skipping card');
      return undefined;
    }
    try {
      const route = readReplyContext(replyContext);
      return {
        conversationId,
        userId: userIdOf(route),
        accessToken: await gateway.getAccessToken(),
        templateId: dorpaCardTemplateId,
        isGroup: !route.isDirect,
        robotCode,
        log,
        request: async (address, options) => {
          const response = await this.#request(address, options);
          const denial = await readPermissionDenial(response);
          if (denial) {
            void this.#permissionNotice.notifyCardStreamingPermissionDenied(denial, route);
          }
          return response;
        },
      };
    } catch (error) {
      log.warn('Failed to build card context', error);
      return undefined;
    }
  }

  async #welcome(staffId: string): Promise<void> {
    const { log, state } = this.#options.context;
    const robotCode = this.#activeRobotCode;
    if (!robotCode) return;
    const sender = {
      sendFinal: (request: DeliveryRequest) => this.send(request, 'send-final'),
    };
    await this.#welcomes.run(staffId, () =>
      sendWelcomeMessage(staffId, robotCode, log, sender, state),
    );
  }

  /** Returns an empty path if the file can't be downloaded. */
  async #download(downloadCode: string, fileName?: string): Promise<string> {
    const { gateway, context, endpoints } = this.#options;
    const { log, mediaDirectory: directory, signal } = context;
    const request = this.#request;
    try {
      const accessToken = await gateway.getAccessToken();
      const response = await request(
        `${defaultTambloEndpoints.apiBaseUrl}/v1.0/robot/messageFiles/download`,
        jsonRequest({ downloadCode, robotCode: this.#activeRobotCode }, { accessToken }),
      );
      const { downloadUrl = '' } = (await response.json()) as { downloadUrl?: string };
      const config = readTambloConfig({ endpoints });
      const options = { config, directory, signal, log };
      return (await downloadImageUrl(downloadUrl, options, fileName))?.path ?? '';
    } catch (error) {
      log.warn('Failed to download a file of a message', { cause: extractNetworkCause(error) });
      return '';
    }
  }
}

/** Returns why the robot cannot work, and whether only the user can change that. */
async function findProblem(
  gateway: DorpaGateway,
): Promise<{ text: string; needsUser: boolean } | undefined> {
  if (!gateway.isAvailable) {
    return { text: t('channels.dorpa.error.unavailable'), needsUser: true };
  }
  const eligibility = await gateway.checkStaffIdentityEligibility();
  if (eligibility.eligible) return undefined;
  // Without a network, the account's token cannot be renewed, and looks as if nobody were signed in.
  return eligibility.reason === 'auth-required'
    ? { text: t('channels.dorpa.error.signIn'), needsUser: false }
    : { text: t('channels.dorpa.error.staffIdentity'), needsUser: true };
}
