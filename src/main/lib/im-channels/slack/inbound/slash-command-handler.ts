import { t } from '#main/lib/desktop/language.ts';
import type { SlackEnvelope } from '../connection/socket-mode-connection.ts';
import { readChannelType } from '../conversations.ts';
import { collectSlackErrorDetails, slackErrorCode } from '../messages/error-details.ts';
import { escapeSlackMrkdwnLine, unescapeSlackText } from '../messages/mrkdwn.ts';
import { bindSlackSlashCommandToResponse } from '../slash-commands.ts';
import type { SlackSlashCommand } from './incoming-events.ts';
import type { IngressDeps, SlackIngress } from './slack-ingress.ts';

/** In Slack, "/new" would be a command of its own, so the agent's command takes these words. */
const commandWord = /^(?:new|skill(?:\s[^]*)?|unbind|bind(?:\s+\d+)?)$/i;
const unreachable = new Set(['not_in_channel', 'channel_not_found']);

/**
 * Repeats the question in the conversation, because Slack shows a command only to its sender, and passes it on. Slack
 * shows the sender what the acknowledgement says.
 */
export async function handleSlashCommand(
  { command, text, channel_id: channel, channel_name: name, user_id: user }: SlackSlashCommand,
  envelope: Pick<SlackEnvelope, 'ack'>,
  ingress: SlackIngress,
  { context, client }: Pick<IngressDeps, 'context' | 'client'>,
): Promise<void> {
  const question = text.trim();
  if (!question) {
    await envelope.ack({ text: t('channels.slack.command.empty', { command }) });
    return;
  }
  let explain = (reason: string): Promise<unknown> => envelope.ack({ text: reason });
  try {
    const asked = unescapeSlackText(question).split('\n').map(escapeSlackMrkdwnLine).join('\n');
    const { ts = '' } = await client.chat.postMessage({
      channel,
      text: t('channels.slack.command.asked', { mention: `<@${user}>`, text: asked }),
      unfurl_links: false,
    });
    await envelope.ack();
    explain = (reason) => client.chat.postEphemeral({ channel, user, text: reason });
    const written = commandWord.test(question) ? `/${question}` : question;
    const type = readChannelType(name);
    const read = await ingress.reader.read({
      channel,
      channel_type: type,
      user,
      text: written,
      ts,
    });
    const message = { ...read, form: 'mention', commandPrefix: `${command} ` } as const;
    await ingress.receive(bindSlackSlashCommandToResponse(message, ts));
  } catch (error) {
    context.log.warn('Failed to take a Slack command', {
      details: collectSlackErrorDetails(error),
    });
    const reason = slackErrorCode(error);
    await explain(
      unreachable.has(reason)
        ? t('channels.slack.command.notInChannel')
        : t('channels.slack.command.failed', { reason }),
    );
  }
}
