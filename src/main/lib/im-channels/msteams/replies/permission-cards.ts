import { t } from '#main/lib/desktop/language.ts';
import { errorMessage } from '#shared/errors.ts';
import type { PermissionAction } from '#shared/im-channels/channels.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { PermissionCardRequest } from '../../framework/platform-adapter/permission-card.ts';
import type { PermissionCard } from '../../framework/plugins/channel-plugin.ts';
import { readReplyContext } from '../conversations.ts';
import type { ConversationReference, TeamsAttachment } from '../gateway/frames.ts';
import type { GatewayCommands } from '../gateway/gateway-commands.ts';

const actions = [
  ['allow', 'channels.permission.actionAllow', 'positive'],
  ['deny', 'channels.permission.actionDeny', 'destructive'],
  ['stop', 'channels.permission.actionStop', 'default'],
] as const;

interface Deps {
  client: Pick<GatewayCommands, 'isOpen' | 'send' | 'update'>;
  log: CategoryLogger;
}

export interface SentCard {
  reference: ConversationReference;
  activityId: string;
  request: PermissionCardRequest;
}

/** Asks for permissions with cards. Teams names the request, not the card, when somebody presses a button. */
export class TeamsPermissionCards {
  readonly #deps: Deps;
  readonly #sent: Map<string, SentCard>;

  /** `sent` holds the cards that nobody has answered, by their requests. */
  constructor(deps: Deps, sent: Map<string, SentCard>) {
    this.#deps = deps;
    this.#sent = sent;
  }

  /** Returns null if no card went out. */
  async sendPermissionCard(request: PermissionCardRequest): Promise<PermissionCard | null> {
    const { client, log } = this.#deps;
    const context = readReplyContext(request.replyContext);
    if (!context || !client.isOpen()) return null;
    const { toolUseId, conversationId: subChatId } = request;
    try {
      const attachments = [buildPermissionCard(request)];
      const activityId = await client.send(context.reference, { attachments });
      if (activityId) {
        this.#sent.set(toolUseId, { reference: context.reference, activityId, request });
      }
      return { outTrackId: toolUseId, activityId, accessToken: '', toolUseId, subChatId };
    } catch (error) {
      log.warn('Teams permission card send failed', { error: errorMessage(error) });
      return null;
    }
  }

  getConversationId(requestId: string): string | undefined {
    return this.#sent.get(requestId)?.request.conversationId;
  }

  /** Shows the outcome in place of the buttons. */
  async settle(requestId: string, result: PermissionAction | 'expired'): Promise<void> {
    const card = this.#sent.get(requestId);
    if (!card) return;
    this.#sent.delete(requestId);
    const { reference, activityId, request } = card;
    const attachments = [buildPermissionCard(request, t(`channels.card.settled.${result}`))];
    await this.#deps.client.update(reference, activityId, { attachments });
  }
}

/** With an outcome, the card has no buttons. */
function buildPermissionCard(request: PermissionCardRequest, outcome?: string): TeamsAttachment {
  const { toolUseId: requestId, title, subject, notes, conversationId } = request;
  // A "TextBlock" would read the text as Markdown.
  const plain = (text: string, style: object = {}) => ({
    type: 'RichTextBlock',
    inlines: [{ type: 'TextRun', text, ...style }],
  });
  return {
    contentType: 'application/vnd.microsoft.card.adaptive',
    content: {
      type: 'AdaptiveCard',
      version: '1.4',
      body: [
        plain(title, { weight: 'Bolder' }),
        plain(notes),
        plain(subject, { fontType: 'Monospace' }),
        ...(outcome ? [plain(outcome)] : []),
      ],
      actions: outcome
        ? []
        : actions.map(([action, label, style]) => ({
            type: 'Action.Execute',
            title: t(label),
            style,
            data: { requestId, action, conversationId },
          })),
    },
  };
}
