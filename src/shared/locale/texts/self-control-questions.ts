import type { Texts } from '../texts.ts';

/** Texts of the dialogs that ask whether an agent may operate the application. */
export const selfControlQuestionTexts = {
  'selfControl.open.title': { en: 'Open this page?', zh: '打开此页面？' },
  'selfControl.open.text': {
    en: 'The agent wants to show you another page in this window.',
    zh: '助手想要在此窗口中为您打开另一个页面。',
  },
  'selfControl.open.action': { en: 'Open', zh: '打开' },
  'selfControl.stay': { en: 'Stay here', zh: '留在此处' },
  'selfControl.enable.title': { en: 'Switch on “{name}”?', zh: '开启“{name}”？' },
  'selfControl.enable.action': { en: 'Switch on', zh: '开启' },
  'selfControl.disable.title': { en: 'Switch off “{name}”?', zh: '关闭“{name}”？' },
  'selfControl.disable.action': { en: 'Switch off', zh: '关闭' },
  'selfControl.disconnect.title': { en: 'Sign out of “{name}”?', zh: '退出登录“{name}”？' },
  'selfControl.disconnect.action': { en: 'Sign out', zh: '退出登录' },
  'selfControl.uninstall.title': { en: 'Remove “{name}”?', zh: '移除“{name}”？' },
  'selfControl.uninstall.action': { en: 'Remove', zh: '移除' },
  'selfControl.approve.title': {
    en: 'Let “{name}” write to the agent?',
    zh: '允许“{name}”给助手发消息？',
  },
  'selfControl.approve.action': { en: 'Allow', zh: '允许' },
  'selfControl.mcp-server.text': {
    en: 'The agent asks to change this connector, which you have added yourself.',
    zh: '助手请求更改您自行添加的这个连接器。',
  },
  'selfControl.connector.text': {
    en: 'The agent asks to change this connector.',
    zh: '助手请求更改这个连接器。',
  },
  'selfControl.channel-sender.text': {
    en: 'Whoever is allowed can give the agent tasks on this computer.',
    zh: '获得允许的人可以让助手在这台电脑上执行任务。',
  },
  'selfControl.countdown': {
    en: { one: 'Closes in {count} second', other: 'Closes in {count} seconds' },
    zh: '{count} 秒后自动关闭',
  },

  'selfControl.setting.title': { en: 'Control of this application', zh: '控制本应用' },
  'selfControl.setting.text': {
    en: 'The agent can change settings when you ask it to, for example the theme. It asks before it opens a page or switches a connector off.',
    zh: '助手可按您的要求更改设置，例如主题。打开页面或关闭连接器之前会先询问您。',
  },
} satisfies Texts;
