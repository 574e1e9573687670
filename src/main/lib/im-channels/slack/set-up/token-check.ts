import { WebClient } from '@slack/web-api';
import { t } from '#main/lib/desktop/language.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { slackErrorCode } from '../messages/error-details.ts';
import { createClientOptions, isRefusal } from '../slack-api.ts';
import { botScopes } from './app-manifest.ts';

export interface SlackTokens {
  botToken: string;
  appToken: string;
}

/** The workspace and the bot that the tokens belong to. */
export interface SlackAccount {
  teamId: string;
  teamName: string;
  botUserId: string;
  botId: string;
  botName: string;
}

export interface TokenProblem {
  field?: keyof SlackTokens;
  /** What is wrong and what to do about it, ready to be shown. */
  error: string;
}

interface Deps {
  fetch: typeof globalThis.fetch;
  log: CategoryLogger;
}

/** Asks Slack about both tokens and returns whose they are, or what is wrong with one of them. */
export async function checkSlackTokens(
  tokens: SlackTokens,
  { fetch, log }: Deps,
): Promise<SlackAccount | TokenProblem> {
  const misplaced = checkKind(tokens);
  if (misplaced) return misplaced;
  const options = createClientOptions(fetch, log);
  const bot = new WebClient(tokens.botToken, options);
  const app = new WebClient(tokens.appToken, options);
  const [identity, connection] = await Promise.allSettled([
    bot.auth.test(),
    app.apps.connections.open(),
  ]);
  if (identity.status === 'rejected') return describeRefusal('botToken', identity.reason);
  if (connection.status === 'rejected') return describeRefusal('appToken', connection.reason);

  const { team_id: teamId, team, user_id: botUserId, user, bot_id: botId } = identity.value;
  if (!teamId || !botUserId || !botId) {
    return { field: 'botToken', error: t('channels.slack.error.botTokenKind') };
  }
  const granted = identity.value.response_metadata?.scopes;
  const missing = granted ? botScopes.filter((scope) => !granted.includes(scope)) : [];
  if (missing.length > 0) {
    const scopes = missing.join(', ');
    return { field: 'botToken', error: t('channels.slack.error.scopes', { scopes }) };
  }
  if (await isOtherApp(bot, botId, tokens.appToken)) {
    return { field: 'appToken', error: t('channels.slack.error.otherApp') };
  }
  return { teamId, teamName: team ?? '', botUserId, botId, botName: user ?? '' };
}

function checkKind({ botToken, appToken }: SlackTokens): TokenProblem | undefined {
  if (!botToken) return { field: 'botToken', error: t('channels.slack.error.botTokenMissing') };
  if (!appToken) return { field: 'appToken', error: t('channels.slack.error.appTokenMissing') };
  if (!botToken.startsWith('xoxb-')) {
    return { field: 'botToken', error: t('channels.slack.error.botTokenKind') };
  }
  if (!appToken.startsWith('xapp-')) {
    return { field: 'appToken', error: t('channels.slack.error.appTokenKind') };
  }
  return undefined;
}

function describeRefusal(field: keyof SlackTokens, error: unknown): TokenProblem {
  const reason = slackErrorCode(error);
  if (!isRefusal(error)) return { error: t('channels.slack.error.offline', { reason }) };
  return { field, error: t(`channels.slack.error.${field}Refused`, { reason }) };
}

/** An app-level token names its app, as in "xapp-1-A0123456789-…". */
async function isOtherApp(client: WebClient, bot: string, appToken: string): Promise<boolean> {
  const appId = /^xapp-\d+-(A[A-Z0-9]+)-/.exec(appToken)?.[1];
  if (!appId) return false;
  const answer = await client.bots.info({ bot }).catch(() => undefined);
  const ownAppId = answer?.bot?.app_id;
  return ownAppId !== undefined && ownAppId !== appId;
}
