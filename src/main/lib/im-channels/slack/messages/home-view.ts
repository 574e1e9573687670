import type { HomeView, WebClient } from '@slack/web-api';
import { t } from '#main/lib/desktop/language.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { collectSlackErrorDetails } from './error-details.ts';
import { escapeSlackMrkdwnLine } from './mrkdwn.ts';

/** Shows a user what the app is for. Never throws. */
export async function publishSlackHomeView(
  client: Pick<WebClient, 'views'>,
  userId: string,
  workspaceName: string | undefined,
  logger: CategoryLogger,
): Promise<void> {
  try {
    await client.views.publish({ user_id: userId, view: buildView(userId, workspaceName) });
  } catch (error) {
    const details = collectSlackErrorDetails(error);
    if (/feature_not_enabled|not_allowed_token_type/.test(details.join())) {
      logger.debug('Slack App Home not enabled, skipping publish');
    } else {
      logger.warn('Slack App Home publish failed', { details });
    }
  }
}

function buildView(userId: string, workspaceName: string | undefined): HomeView {
  const mention = `<@${userId}>`;
  const workspace = workspaceName && escapeSlackMrkdwnLine(workspaceName);
  const section = (text: string) => ({ type: 'section', text: toMrkdwn(text) }) as const;
  const title = t('channels.slack.home.title');
  return {
    type: 'home',
    blocks: [
      { type: 'header', text: { type: 'plain_text', text: title, emoji: true } },
      section(
        workspace
          ? t('channels.slack.home.connectedWorkspace', { mention, workspace })
          : t('channels.slack.home.connected', { mention }),
      ),
      { type: 'divider' },
      section(t('channels.slack.home.usage', { mention })),
      { type: 'context', elements: [toMrkdwn(t('channels.slack.home.privacy'))] },
    ],
  };
}

function toMrkdwn(text: string) {
  return { type: 'mrkdwn', text } as const;
}
