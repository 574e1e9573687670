import { createEmulator, type Emulator } from 'emulate';

/** The app that the agent's user has created in the workspace. */
export const slackApp = {
  teamId: 'T000000001',
  appId: 'A0AGENT',
  botId: 'B0AGENT',
  botUserId: 'U0AGENT',
  botToken: 'xoxb-stand-in',
};

const people = ['ann', 'bob'];

/** Starts a workspace with two people, whose tokens are "xoxp-" and their names, and the app's bot. */
export function startSlackEmulator(): Promise<Emulator> {
  const { appId, botId, botUserId, botToken } = slackApp;
  return createEmulator({
    service: 'slack',
    port: 0,
    seed: {
      slack: {
        team: { name: 'Office', domain: 'office' },
        users: people.map((name) => ({ name, real_name: name })),
        oauth_apps: [
          {
            app_id: appId,
            client_id: 'agent',
            client_secret: 'secret',
            name: 'Agent',
            redirect_uris: [],
            bot_id: botId,
            bot_user_id: botUserId,
            bot_name: 'agent',
          },
        ],
        tokens: [
          { token: botToken, type: 'bot', user_id: botUserId, bot_id: botId },
          ...people.map((user) => ({ token: `xoxp-${user}`, type: 'user', user })),
        ],
      },
    },
  });
}
