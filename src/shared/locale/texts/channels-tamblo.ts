import type { Texts } from '../texts.ts';

/** What the Tamblo channels write into conversations and report when they do not start. */
export const tambloChannelTexts = {
  'channels.tamblo.permission.allowed': { en: 'Allowed', zh: '已允许' },
  'channels.tamblo.permission.denied': { en: 'Denied', zh: '已拒绝' },
  'channels.tamblo.permission.stopped': { en: 'Task stopped', zh: '任务已停止' },
  'channels.tamblo.permission.expired': {
    en: 'This request is no longer open',
    zh: '该请求已失效',
  },

  'channels.media.notSent': {
    en: '⚠️ “{name}” could not be sent.',
    zh: '⚠️ “{name}”未能发送。',
  },
  'channels.media.videoSent': { en: '🎬 Video sent: {name}', zh: '🎬 视频已发送：{name}' },
  'channels.media.videoUploadFailed': {
    en: '⚠️ The video “{name}” could not be uploaded. It may be too large.',
    zh: '⚠️ 视频“{name}”上传失败，文件可能过大。',
  },
  'channels.media.videoError': {
    en: '⚠️ The video “{name}” could not be sent.',
    zh: '⚠️ 视频“{name}”无法发送。',
  },

  'channels.tamblo.error.address': {
    en: 'Tamblo does not accept connections from this network. Ask an administrator to add its address to the bot’s allowed IP addresses.',
    zh: '坦博不接受来自当前网络的连接，请联系管理员将其地址加入机器人的 IP 白名单。',
  },
  'channels.tamblo.error.credentials': {
    en: 'Tamblo does not accept the client ID and secret. Set up the bot again.',
    zh: '坦博不接受该 Client ID 和密钥，请重新设置机器人。',
  },
  'channels.tamblo.error.connection': {
    en: 'Tamblo cannot be reached. The connection is tried again.',
    zh: '无法连接坦博，将自动重试。',
  },
  'channels.tamblo.error.endpoints': {
    en: 'The international edition of Tamblo is not set up in this version of the application.',
    zh: '此版本未配置坦博国际版。',
  },
  'channels.tamblo.error.brand': {
    en: 'Your organisation has no Tamblo bot of its own. Use the channel “Tamblo” instead.',
    zh: '您的组织没有专属坦博机器人，请改用“坦博”渠道。',
  },
  'channels.tamblo.error.otherOrganization': {
    en: 'This bot belongs to another organisation. Scan the code with an account of your organisation.',
    zh: '该机器人属于其他组织，请使用本组织的账号扫码。',
  },
} satisfies Texts;
