import type { Texts } from '../texts.ts';

/** Texts of the WeChat and WeCom channels that the main process writes. */
export const channelsWeixinTexts = {
  'channels.weixin.quotedMessage': { en: '[Quoted: {quote}]', zh: '[引用：{quote}]' },
  'channels.weixin.user': { en: 'WeChat user {id}', zh: '微信用户 {id}' },
  'channels.weixin.attachmentLost': {
    en: '[An attachment could not be received]',
    zh: '[有附件未能接收]',
  },
  'channels.weixin.loginExpired': {
    en: 'The WeChat login has expired. Scan the QR code again.',
    zh: '微信登录已过期，请重新扫码。',
  },
  'channels.weixin.offline': {
    en: 'WeChat can’t be reached ({reason}). Check the internet connection.',
    zh: '无法连接微信（{reason}），请检查网络连接。',
  },
  'channels.wecomBot.offline': {
    en: 'WeCom can’t be reached ({reason}). Check the internet connection.',
    zh: '无法连接企业微信（{reason}），请检查网络连接。',
  },
  'channels.wecomBot.refused': {
    en: 'WeCom does not accept this bot. Check the bot ID and the secret. ({reason})',
    zh: '企业微信不接受此机器人，请检查 Bot ID 和密钥。（{reason}）',
  },
  'channels.wecomBot.welcome': {
    en: 'Hello! Send me a task. The agent on the computer works on it and answers here.',
    zh: '您好！请把任务发给我，电脑上的助手会处理并在这里回复。',
  },
  'channels.wecomBot.group': { en: 'WeCom group {id}', zh: '企业微信群 {id}' },
  'channels.wecomBot.processingEllipsis': { en: 'Working on it…', zh: '正在处理…' },
  'channels.wecomBot.files': { en: 'Here are the files.', zh: '文件如下。' },
  'channels.wecomBot.takenOver': {
    en: 'Another computer has connected to this bot. Restart the channel to use it here.',
    zh: '另一台电脑已连接此机器人。如需在本机使用，请重启该渠道。',
  },
} satisfies Texts;
