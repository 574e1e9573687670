import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { jsonRequest } from '../api/json-request.ts';
import { fetchTambloNormally, type TambloRequest } from '../api/requests.ts';
import type { CardTarget } from '../cards/card-requests.ts';
import { ensureTableBlankLines } from '../streaming-continuity/table-blank-lines.ts';
import { type RobotSender, sendRobotMessage } from './proactive-messages.ts';
import { type TambloReplyContext, userIdOf } from './reply-context.ts';

export type TransportResult = { ok: true; messageId?: string } | { ok: false; error: string };

const acceptedSchema = z.object({ processQueryKey: z.string().optional() }).catch({});

/** Answers with Markdown through the webhook of a message. */
export function sendBySession(
  webhookUrl: string,
  markdown: string,
  context: TambloReplyContext,
  log: CategoryLogger,
  send?: TambloRequest,
): Promise<TransportResult> {
  return sendMarkdownBySession(webhookUrl, ensureTableBlankLines(markdown), context, log, send);
}

/** Works like `sendBySession`, but leaves tables as they are. */
export async function sendMarkdownBySession(
  webhookUrl: string,
  markdown: string,
  context: TambloReplyContext,
  log: CategoryLogger,
  send: TambloRequest = fetchTambloNormally,
): Promise<TransportResult> {
  const mentioned = context.isDirect ? '' : userIdOf(context);
  const result = await postToWebhook(
    webhookUrl,
    {
      msgtype: 'markdown',
      markdown: { title: markdown, text: mentioned ? `${markdown}\n\n@${mentioned}` : markdown },
      ...(mentioned && { at: { atUserIds: [mentioned] } }),
    },
    { send },
  );
  if (!result.ok) log.warn('Failed to answer through the session webhook', result);
  return result;
}

/** Posts a message to a webhook, which reports some refusals with the status of a success. */
export async function postToWebhook(
  webhookUrl: string,
  message: Readonly<Record<string, unknown>>,
  { send, accessToken }: { send: TambloRequest; accessToken?: string },
): Promise<TransportResult> {
  try {
    const response = await send(webhookUrl, jsonRequest(message, { accessToken }));
    if (!response.ok) {
      return { ok: false, error: `sessionWebhook reply failed: ${response.status}` };
    }
    const answer: unknown = await response.json().catch(() => undefined);
    const code = isRecord(answer) && typeof answer.errcode === 'number' ? answer.errcode : 0;
    if (code === 0) return { ok: true };
    return { ok: false, error: `sessionWebhook reply failed: errcode=${code}` };
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}

/** Sends Markdown to the user of a direct chat without answering a message. */
export async function sendProactiveDM(
  markdown: string,
  context: TambloReplyContext,
  robotCode: string,
  accessToken: string,
  log: CategoryLogger,
  request: TambloRequest = fetchTambloNormally,
): Promise<TransportResult> {
  const userId = userIdOf(context);
  if (!userId) {
    const error = 'sendProactiveDM: no userId (senderStaffId and senderId both empty)';
    return { ok: false, error };
  }
  if (!robotCode) return { ok: false, error: 'sendProactiveDM: robotCode is empty' };
  const sender = { robotCode, accessToken, request };
  const result = await sendProactiveMarkdown({ type: 'user', userId }, markdown, sender);
  if (!result.ok) log.warn('Failed to send a proactive message', result);
  return result;
}

/** Sends Markdown to a user or a group without answering a message. */
export async function sendProactiveMarkdown(
  target: CardTarget,
  markdown: string,
  sender: RobotSender,
): Promise<TransportResult> {
  const msgParam = { title: markdown, text: markdown };
  try {
    const response = await sendRobotMessage(target, { msgKey: 'sampleMarkdown', msgParam }, sender);
    if (!response.ok) {
      const kind = target.type === 'user' ? 'DM' : 'group message';
      const reason = `${response.status} ${await response.text()}`;
      return { ok: false, error: `Proactive ${kind} failed: ${reason}` };
    }
    const { processQueryKey } = acceptedSchema.parse(await response.json());
    return { ok: true, messageId: processQueryKey };
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}
