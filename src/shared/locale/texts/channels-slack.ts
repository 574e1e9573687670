import type { Texts } from '../texts.ts';

/** What the application writes in Slack and Microsoft Teams, and why a set-up fails. */
export const channelsSlackTexts = {
  'channels.slack.home.title': { en: 'Your agent', zh: '您的助手' },
  'channels.slack.home.connectedWorkspace': {
    en: 'Hello {mention}! Your agent is connected to *{workspace}*.',
    zh: '您好 {mention}！您的助手已连接到 *{workspace}*。',
  },
  'channels.slack.home.connected': {
    en: 'Hello {mention}! Your agent is connected.',
    zh: '您好 {mention}！您的助手已连接。',
  },
  'channels.slack.home.usage': {
    en: 'Write to it under *Messages*, or invite it to a channel and mention it there. It answers in the thread, and asks {mention} before it changes anything.',
    zh: '在*消息*标签页中直接发送消息，或将助手邀请到频道并在其中提及它。助手会在消息列中回复，进行任何更改前都会询问 {mention}。',
  },
  'channels.slack.home.privacy': {
    en: 'The agent works on the computer of the person who set it up. It reads only messages that are addressed to it and the threads that it takes part in.',
    zh: '助手在设置者的电脑上运行，只读取发给它的消息以及它参与的消息列。',
  },

  'channels.slack.command.asked': { en: '{mention} asks: {text}', zh: '{mention} 提问：{text}' },
  'channels.slack.command.empty': {
    en: 'Write your question after the command, for example “{command} What’s on today?”.',
    zh: '请在命令后输入问题，例如“{command} 今天有什么安排？”。',
  },
  'channels.slack.command.notInChannel': {
    en: 'The agent can’t write in this channel. Invite it with “/invite”, then try again.',
    zh: '助手无法在此频道发言。请先用“/invite”邀请它，然后重试。',
  },
  'channels.slack.command.failed': {
    en: 'The agent couldn’t take the message ({reason}). Try again.',
    zh: '助手未能接收消息（{reason}），请重试。',
  },

  'channels.card.allowed': { en: '✅ Allowed by {name}', zh: '✅ 已由 {name} 允许' },
  'channels.card.denied': { en: '🚫 Denied by {name}', zh: '🚫 已由 {name} 拒绝' },
  'channels.card.stopped': { en: '⏹️ Stopped by {name}', zh: '⏹️ 已由 {name} 停止' },
  'channels.card.settled.allow': { en: '✅ Allowed', zh: '✅ 已允许' },
  'channels.card.settled.deny': { en: '🚫 Denied', zh: '🚫 已拒绝' },
  'channels.card.settled.stop': { en: '⏹️ Stopped', zh: '⏹️ 已停止' },
  'channels.card.settled.expired': { en: '⌛ No longer needed', zh: '⌛ 已失效' },
  'channels.card.notYours': {
    en: 'Only the person who asked the agent can answer this, while it is open.',
    zh: '只有向助手提问的人才能在有效期内回答此请求。',
  },

  'channels.slack.error.botTokenMissing': {
    en: 'Enter the bot token. It starts with “xoxb-”.',
    zh: '请输入机器人令牌（以“xoxb-”开头）。',
  },
  'channels.slack.error.appTokenMissing': {
    en: 'Enter the app-level token. It starts with “xapp-”.',
    zh: '请输入应用级令牌（以“xapp-”开头）。',
  },
  'channels.slack.error.botTokenKind': {
    en: 'This is not a bot token. Copy the “Bot User OAuth Token” from the page “OAuth & Permissions”. It starts with “xoxb-”.',
    zh: '这不是机器人令牌。请从“OAuth & Permissions”页面复制“Bot User OAuth Token”（以“xoxb-”开头）。',
  },
  'channels.slack.error.appTokenKind': {
    en: 'This is not an app-level token. Create one under “Basic Information”, “App-Level Tokens”. It starts with “xapp-”.',
    zh: '这不是应用级令牌。请在“Basic Information”的“App-Level Tokens”中创建（以“xapp-”开头）。',
  },
  'channels.slack.error.botTokenRefused': {
    en: 'Slack doesn’t accept the bot token ({reason}). Install the app in your workspace again and copy the new token.',
    zh: 'Slack 不接受此机器人令牌（{reason}）。请重新将应用安装到工作区并复制新的令牌。',
  },
  'channels.slack.error.appTokenRefused': {
    en: 'Slack doesn’t accept the app-level token ({reason}). Create a new one with the scope “connections:write”.',
    zh: 'Slack 不接受此应用级令牌（{reason}）。请创建具有“connections:write”权限的新令牌。',
  },
  'channels.slack.error.scopes': {
    en: 'The Slack app lacks permissions: {scopes}. Paste the manifest again under “App Manifest”, then reinstall the app.',
    zh: 'Slack 应用缺少权限：{scopes}。请在“App Manifest”中重新粘贴清单，然后重新安装应用。',
  },
  'channels.slack.error.otherApp': {
    en: 'The two tokens belong to different Slack apps. Copy both from the same app.',
    zh: '两个令牌属于不同的 Slack 应用，请从同一个应用中复制。',
  },
  'channels.slack.error.offline': {
    en: 'Slack can’t be reached ({reason}). Check the internet connection.',
    zh: '无法连接 Slack（{reason}），请检查网络连接。',
  },
  'channels.slack.error.tokensMissing': {
    en: 'The Slack tokens can’t be read. Enter them again.',
    zh: '无法读取 Slack 令牌，请重新输入。',
  },
  'channels.credentials.unavailable': {
    en: 'This computer can’t store secrets safely. Unlock or install the system’s keyring, then save again.',
    zh: '此电脑无法安全保存密钥。请解锁或安装系统密钥环后重新保存。',
  },

  'channels.teams.pairing.codeDmOnly': {
    en: 'Send the pairing code to the bot in a personal chat, not here.',
    zh: '请在与机器人的个人聊天中发送配对码，而不是在此处发送。',
  },
  'channels.teams.pairing.channelPaired': {
    en: 'This message comes from a channel of a team in Microsoft Teams. Everybody in the channel can read your answer.',
    zh: '此消息来自 Microsoft Teams 的团队频道，频道中的所有人都能看到您的回复。',
  },
  'channels.teams.pairing.dmUnpaired': {
    en: 'You can’t write to this agent yet. Ask its owner for a pairing code and send it here.',
    zh: '您还不能向此助手发送消息。请向其所有者索取配对码并发送到此处。',
  },
  'channels.teams.unbind.gatewayFailed': {
    en: 'The Teams gateway didn’t remove the pairing. Check the connection and try again.',
    zh: 'Teams 网关未能移除此配对。请检查网络连接后重试。',
  },
  'channels.teams.file.offer': { en: 'A file from the agent', zh: '来自助手的文件' },
  'channels.teams.file.gone': {
    en: 'The file is no longer available. Ask for it again.',
    zh: '该文件已失效，请重新索取。',
  },
  'channels.teams.error.noGateway': {
    en: 'This deployment has no gateway for Microsoft Teams. Enter the address of your organisation’s gateway.',
    zh: '此部署没有 Microsoft Teams 网关。请输入您组织的网关地址。',
  },
  'channels.teams.error.gatewayAddress': {
    en: 'Enter the gateway’s address with “https://”, without a user name or parameters.',
    zh: '请输入以“https://”开头的网关地址，不含用户名或参数。',
  },
  'channels.teams.error.newGateway': {
    en: 'Confirm that your messages and a sign-in token may be sent to {host}.',
    zh: '请确认可以将您的消息和登录令牌发送到 {host}。',
  },
  'channels.teams.error.offline': {
    en: 'The Teams gateway can’t be reached ({reason}). Check the internet connection.',
    zh: '无法连接 Teams 网关（{reason}），请检查网络连接。',
  },
  'channels.teams.error.claimed': {
    en: 'Another computer already uses this bot. Turn Microsoft Teams off there first.',
    zh: '另一台电脑正在使用此机器人。请先在该电脑上关闭 Microsoft Teams。',
  },
  'channels.teams.error.refused': {
    en: 'The gateway doesn’t accept the bot. Check the app ID, tenant ID and password.',
    zh: '网关未接受此机器人。请检查应用 ID、租户 ID 和密码。',
  },
  'channels.teams.error.signIn': {
    en: 'Sign in before you set up Microsoft Teams.',
    zh: '请先登录，再设置 Microsoft Teams。',
  },
  'channels.teams.error.password': {
    en: 'Enter the password of the bot’s app again.',
    zh: '请重新输入机器人应用的密码。',
  },
} satisfies Texts;
