import type { Texts } from '../texts.ts';

/** Texts of the connector for the user's own browser. */
export const browserRelayTexts = {
  'browserRelay.title': { en: 'Browser', zh: '浏览器' },
  'browserRelay.text': {
    en: 'The agent can read and use the pages that are open in Chrome, Edge or Chromium.',
    zh: '助手可以阅读和操作您在 Chrome、Edge 或 Chromium 中打开的网页。',
  },
  'browserRelay.agent': {
    en: 'The system’s browser works for the agent. No extension is needed.',
    zh: '系统浏览器会为助手工作，无需安装扩展。',
  },
  'browserRelay.agent.consent': {
    en: 'Let the agent use the system’s browser?',
    zh: '允许助手使用系统浏览器吗？',
  },
  'browserRelay.agent.consent.text': {
    en: 'The browser then carries out tasks on web pages for the agent, with the accounts that you are signed in to. What it sees goes to the model that you use.',
    zh: '允许后，浏览器会使用您已登录的账号为助手处理网页任务，浏览器看到的内容会发送给您所使用的模型。',
  },
  'browserRelay.agent.consent.allow': { en: 'Allow', zh: '允许' },
  'browserRelay.starting': { en: 'Starting…', zh: '正在启动…' },
  'browserRelay.connected': { en: 'Connected: {browser}', zh: '已连接：{browser}' },
  'browserRelay.waiting': {
    en: 'Waiting for your browser',
    zh: '正在等待您的浏览器连接',
  },
  'browserRelay.notStarted': { en: 'Could not start', zh: '无法启动' },
  'browserRelay.failed': {
    en: 'The browser connector could not be switched. Try again.',
    zh: '无法切换浏览器连接器，请重试。',
  },
  'browserRelay.steps': {
    en: 'Add the extension to your browser',
    zh: '将扩展添加到您的浏览器',
  },
  'browserRelay.step.page': {
    en: 'In your browser, open this address and switch on “Developer mode”.',
    zh: '在浏览器中打开此地址，并开启“开发者模式”。',
  },
  'browserRelay.step.pageIn': {
    en: 'In {browser}, open this address and switch on “Developer mode”.',
    zh: '在 {browser} 中打开此地址，并开启“开发者模式”。',
  },
  'browserRelay.step.folder': {
    en: 'Drag this folder onto that page, or choose it with “Load unpacked”.',
    zh: '将此文件夹拖到该页面上，或通过“加载已解压的扩展程序”选择它。',
  },
  'browserRelay.step.connect': {
    en: 'That’s all. The extension connects by itself.',
    zh: '这样就完成了。扩展会自动连接。',
  },
  'browserRelay.copyAddress': { en: 'Copy the address', zh: '复制地址' },
  'browserRelay.copyFolder': { en: 'Copy the path', zh: '复制路径' },
  'browserRelay.showFolder': { en: 'Show folder', zh: '显示文件夹' },
  'browserRelay.folderMissing': {
    en: 'The folder is missing. Switch the browser off and on again.',
    zh: '文件夹不存在。请关闭后重新开启浏览器连接器。',
  },
  'browserRelay.active': { en: 'Browser that the agent uses', zh: '助手使用的浏览器' },
} satisfies Texts;
