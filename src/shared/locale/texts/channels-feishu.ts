import type { Texts } from '../texts.ts';

/** Texts that Feishu, Lark and the staff robot show in chats, and the reasons why they can't connect. */
export const feishuChannelTexts = {
  'channels.feishu.card.thinking': { en: '💭 **Thinking...**', zh: '💭 **思考中...**' },
  'channels.feishu.card.reasoningThinking': {
    en: '💭 **Thinking...**\n\n{reasoning}',
    zh: '💭 **思考中...**\n\n{reasoning}',
  },
  'channels.feishu.card.reasoning': { en: '💭 Thoughts', zh: '💭 思考过程' },
  'channels.feishu.card.reasoningFor': {
    en: '💭 Thought for {duration}',
    zh: '💭 思考了 {duration}',
  },
  'channels.feishu.card.done': { en: 'Finished in {duration}', zh: '用时 {duration}' },
  'channels.feishu.card.aborted': { en: 'Stopped after {duration}', zh: '已停止，用时 {duration}' },
  'channels.feishu.card.failed': { en: 'Failed after {duration}', zh: '失败，用时 {duration}' },
  'channels.feishu.error.appId': {
    en: 'The app ID is wrong. It starts with “cli_”, followed by 16 letters and digits.',
    zh: 'App ID 不正确。正确的 App ID 以“cli_”开头，后跟 16 位字母和数字。',
  },
  'channels.feishu.error.registrationUnavailable': {
    en: 'The platform does not offer set-up by QR code here. Enter the app ID and the app secret instead.',
    zh: '当前环境不支持扫码配置，请手动输入 App ID 和 App Secret。',
  },
  'channels.feishu.error.larkAccount': {
    en: 'This account belongs to Lark. Set up the Lark channel instead.',
    zh: '该账号属于 Lark，请改为配置 Lark 渠道。',
  },
  'channels.feishu.error.unreachable': {
    en: 'The platform could not be reached. Check your network and proxy. ({reason})',
    zh: '无法连接到平台，请检查网络和代理设置。（{reason}）',
  },
  'channels.feishu.error.refused': {
    en: 'The platform refused the connection. Check the app ID and the app secret, and that the app receives events through a long connection. ({reason})',
    zh: '平台拒绝了连接。请检查 App ID 和 App Secret，并确认应用已启用“长连接”接收事件。（{reason}）',
  },

  'channels.dorpa.welcome': {
    en: 'Hello! I am your assistant on your own computer. Write to me here, and I get to work there.\n\nSend `/new` to start a new task.',
    zh: '您好！我是您电脑上的助手。在这里给我发消息，我就会在您的电脑上开始工作。\n\n发送 `/new` 可开始新任务。',
  },
  'channels.dorpa.cardPermissionPlatform': {
    en: 'An administrator can grant it on the developer platform: {url}',
    zh: '请管理员前往开放平台开通：{url}',
  },
  'channels.dorpa.error.unavailable': {
    en: 'This deployment has no service for the staff robot.',
    zh: '当前部署未提供员工机器人服务。',
  },
  'channels.dorpa.error.signIn': {
    en: 'Sign in to use the staff robot.',
    zh: '请先登录后再使用员工机器人。',
  },
  'channels.dorpa.error.staffIdentity': {
    en: 'Your account is not linked to a staff identity. Ask your administrator.',
    zh: '您的账号未关联员工身份，请联系管理员。',
  },
  'channels.dorpa.error.unreachable': {
    en: 'The staff robot could not be reached. ({reason})',
    zh: '无法连接员工机器人。（{reason}）',
  },
  'tamblo.cardPermission.message': {
    en: 'Answers cannot appear while they are written, because the robot lacks the permission {scopes}. {applyHint}',
    zh: '机器人缺少权限 {scopes}，无法流式显示回复。{applyHint}',
  },
  'tamblo.cardPermission.apply': {
    en: 'An administrator can grant it here: {url}',
    zh: '请管理员点击此处开通：{url}',
  },
} satisfies Texts;
