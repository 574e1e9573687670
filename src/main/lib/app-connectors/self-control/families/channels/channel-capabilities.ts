import {
  type CapabilityContext,
  type CapabilityProvider,
  type CapabilityRequest,
  type CapabilityResult,
  fail,
  succeed,
} from '#main/lib/capabilities/capability.ts';
import { defineCapability } from '#main/lib/capabilities/define-capability.ts';
import { errorMessage } from '#shared/errors.ts';
import type { Translator } from '#shared/locale/translate.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ImChannelServices } from './im-channel-services.ts';
import { buildMaskedConfig } from './masked-config.ts';
import { ChannelPairing } from './pairing-actions.ts';
import { ChannelQrAuthorization } from './qr-authorization.ts';
import type { WecomBotCreation } from './wecom-bot-creation.ts';

interface Deps {
  getServices: () => Promise<ImChannelServices>;
  wecomBots: WecomBotCreation;
  registrationSource: string;
  appVersion: string;
  t: Translator;
  log: CategoryLogger;
}

type Params = Record<string, unknown>;

const supported = 'Supported: restart, startQR, pollQR';

/** Lets agents look after the channels through which people on chat platforms reach the agent. */
export class ImChannelCapabilities implements CapabilityProvider {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  register(context: CapabilityContext): void {
    const shared = {
      title: 'devizovev-connector.channels.title',
      owner: 'im-channels',
      domain: 'resources',
    } as const;
    const withServices =
      (
        run: (
          services: ImChannelServices,
          request: CapabilityRequest,
        ) => Promise<CapabilityResult> | CapabilityResult,
      ) =>
      async (request: CapabilityRequest) =>
        run(await this.#deps.getServices(), request);
    context.register(
      defineCapability({
        ...shared,
        pattern: 'nuvikwork.channels',
        description: 'devizovev-connector.channels.desc',
        actions: { query: withServices((services) => this.queryChannels(services)) },
        examples: { query: '查询消息渠道' },
      }),
    );
    context.register(
      defineCapability({
        ...shared,
        pattern: 'nuvikwork.channels.{channelId}',
        description: 'devizovev-connector.channels.one.desc',
        agentHint: 'execute: action = restart, startQR or pollQR',
        actions: {
          query: withServices((services, { pathParams }) =>
            this.queryChannel(services, pathParams.channelId!),
          ),
          execute: withServices((services, { pathParams, params = {} }) =>
            this.executeChannelAction(services, pathParams.channelId!, params),
          ),
        },
        // It accepts only the code of a set-up that the user has approved, and agents ask every few seconds.
        isUnasked: ({ action }) => action === 'pollQR',
        examples: { execute: '重启飞书渠道' },
      }),
    );
    const { t, log } = this.#deps;
    const pairing = new ChannelPairing({ t, log });
    context.register(
      defineCapability({
        ...shared,
        pattern: 'nuvikwork.channels.{channelId}.pairing',
        description: 'devizovev-connector.channels.pairing.desc',
        agentHint:
          'execute: action = generateCode, approve or ignore; the last two with senderId and conversationId',
        actions: {
          execute: withServices((services, request) =>
            pairing.executePairingAction(services, request.pathParams.channelId!, request),
          ),
        },
        isUnasked: ({ action }) => action !== 'approve' && action !== 'generateCode',
        describeChange: async ({ pathParams, params = {} }) =>
          pairing.describeChange(await this.#deps.getServices(), pathParams.channelId!, params),
        examples: { execute: '批准一个配对请求' },
      }),
    );
  }

  queryChannels(services: ImChannelServices): CapabilityResult {
    const ids = services.listChannelIds().filter((id) => !services.isChannelHidden(id));
    const channels = ids.map((channelId) => this.#describe(services, channelId));
    return succeed(`Found ${channels.length} channel(s)`, { channels });
  }

  queryChannel(services: ImChannelServices, channelId: string): CapabilityResult {
    if (services.isChannelHidden(channelId)) return fail(services.getHiddenChannelError(channelId));
    if (!services.channelManager.getPlugin(channelId)) return notRegistered(channelId);
    return succeed(undefined, this.#describe(services, channelId));
  }

  async executeChannelAction(
    services: ImChannelServices,
    channelId: string,
    params: Params,
  ): Promise<CapabilityResult> {
    if (services.isChannelHidden(channelId)) return fail(services.getHiddenChannelError(channelId));
    const refusal = services.rejectPolicyDeniedAction(channelId);
    if (refusal) return refusal;
    const { wecomBots, registrationSource, appVersion, log } = this.#deps;
    const qr = new ChannelQrAuthorization({
      services,
      wecomBots,
      registrationSource,
      appVersion,
      log,
    });
    switch (params.action) {
      case undefined:
        return fail(`Missing params.action. ${supported}`);
      case 'restart':
        return this.restartChannel(services, channelId);
      case 'startQR':
        return withDetails(await qr.startQRAuth(channelId));
      case 'pollQR':
        return qr.pollQRAuth(channelId, params);
      default:
        return fail(`Unknown action: ${String(params.action)}. ${supported}`);
    }
  }

  async restartChannel(
    { channelManager }: ImChannelServices,
    channelId: string,
  ): Promise<CapabilityResult> {
    if (!channelManager.getPlugin(channelId)) return notRegistered(channelId);
    try {
      await channelManager.restartChannel(channelId);
      const status = channelManager.getStatus(channelId);
      const message = `Channel "${channelId}" restarted (status: ${status})`;
      return succeed(message, { channelId, status });
    } catch (error) {
      return fail(errorMessage(error));
    }
  }

  #describe({ channelManager, maskString }: ImChannelServices, channelId: string) {
    const config = buildMaskedConfig(channelId, channelManager.getConfig(channelId), maskString);
    return {
      key: `nuvikwork.channels.${channelId}`,
      channelId,
      status: channelManager.getStatus(channelId),
      config: config ?? null,
    };
  }
}

/** Repeats the data in the message, because that is all that agents read of an action. The result view shows an image. */
function withDetails({ message, data, ...result }: CapabilityResult): CapabilityResult {
  if (!result.success) return result;
  const { qrcodeImg, ...details }: Params = { ...(data as Params) };
  if (qrcodeImg !== undefined) {
    details.hint =
      'The user sees the code below this call. Use pollQR with qrcode to check status.';
  }
  return { ...result, data, message: `${message} ${JSON.stringify(details)}` };
}

function notRegistered(channelId: string): CapabilityResult {
  return fail(`Channel "${channelId}" is not registered`);
}
