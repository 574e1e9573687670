import type { FeishuAnswer, FeishuApi } from './feishu-api.ts';

export interface FeishuBot {
  app_name?: string;
  open_id?: string;
}

const contentType = 'application/json; charset=utf-8';

/** Returns the robot of the application, or null if it can't be read. Uses a token of its own. */
export async function feishuGetBotInfo(api: FeishuApi): Promise<FeishuBot | null> {
  const { log, addresses } = api;
  try {
    const tokenResponse = await api.send(
      `${addresses.openApi}/auth/v3/tenant_access_token/internal/`,
      { method: 'POST', body: api.credentials, contentType },
    );
    const { code, tenant_access_token: token } = (await tokenResponse.json()) as FeishuAnswer & {
      tenant_access_token?: string;
    };
    if (code !== 0 || !token) {
      log.warn('Failed to get tenant_access_token for bot info', { code });
      return null;
    }
    const response = await api.send(`${addresses.openApi}/bot/v3/info/`, {}, token);
    const answer = (await response.json()) as FeishuAnswer & { bot?: FeishuBot };
    if (answer.code !== 0 || !answer.bot) {
      log.warn('Failed to get bot info', { code: answer.code });
      return null;
    }
    log.info('Feishu bot info retrieved', { app_name: answer.bot.app_name });
    return answer.bot;
  } catch (error) {
    log.warn('Error fetching bot info (non-critical)', error);
    return null;
  }
}
