import { getLanguage } from '#main/lib/desktop/language.ts';
import { resolveProductDisplayName } from '#shared/profile/product.ts';

/** What the app's bot may do in the workspace. */
export const botScopes = [
  'channels:history',
  'channels:read',
  'chat:write',
  'commands',
  'files:read',
  'files:write',
  'groups:history',
  'groups:read',
  'im:history',
  'im:read',
  'mpim:history',
  'mpim:read',
  'reactions:write',
  'users:read',
] as const;

const botEvents = [
  'app_home_opened',
  'message.channels',
  'message.groups',
  'message.im',
  'message.mpim',
];

/** Describes the Slack app that the user creates for the agent, and the page that creates it. */
export function createSlackAppManifest(name = resolveProductDisplayName(getLanguage())): {
  manifest: string;
  createAppUrl: string;
} {
  const quoted = JSON.stringify(name.slice(0, 35));
  const command = name.toLowerCase().replaceAll(/[^a-z0-9]/g, '') || 'agent';
  const list = (items: readonly string[]) => items.map((item) => `      - ${item}`).join('\n');
  const manifest = `display_information:
  name: ${quoted}
  description: Asks the agent on your computer
features:
  app_home:
    home_tab_enabled: true
    messages_tab_enabled: true
    messages_tab_read_only_enabled: false
  bot_user:
    display_name: ${quoted}
    always_online: false
  slash_commands:
    - command: /${command}
      description: Asks the agent
      usage_hint: "[message]"
      should_escape: true
oauth_config:
  scopes:
    bot:
${list(botScopes)}
settings:
  event_subscriptions:
    bot_events:
${list(botEvents)}
  interactivity:
    is_enabled: true
  org_deploy_enabled: false
  socket_mode_enabled: true
  token_rotation_enabled: false
`;
  const query = new URLSearchParams({ new_app: '1', manifest_yaml: manifest });
  return { manifest, createAppUrl: `https://api.slack.com/apps?${query}` };
}
