import type { Texts } from '#shared/locale/texts.ts';

/** What the window asks before a web application of the organisation changes something. */
export const pageTexts = {
  'embeddedApps.ask.install-skill': {
    en: '{app} wants to install the skill “{subject}”',
    zh: '{app} 想要安装技能“{subject}”',
  },
  'embeddedApps.ask.install-skill.action': { en: 'Install', zh: '安装' },
  'embeddedApps.ask.update-skill': {
    en: '{app} wants to update the skill “{subject}”',
    zh: '{app} 想要更新技能“{subject}”',
  },
  'embeddedApps.ask.update-skill.action': { en: 'Update', zh: '更新' },
  'embeddedApps.ask.remove-skill': {
    en: '{app} wants to remove the skill “{subject}”',
    zh: '{app} 想要移除技能“{subject}”',
  },
  'embeddedApps.ask.remove-skill.action': { en: 'Remove', zh: '移除' },
  'embeddedApps.ask.share-skill': {
    en: '{app} wants to share the skill “{subject}”',
    zh: '{app} 想要分享技能“{subject}”',
  },
  'embeddedApps.ask.share-skill.action': { en: 'Share', zh: '分享' },
  'embeddedApps.ask.enable-skill': {
    en: '{app} wants to switch on the skill “{subject}”',
    zh: '{app} 想要启用技能“{subject}”',
  },
  'embeddedApps.ask.enable-skill.action': { en: 'Switch on', zh: '启用' },
  'embeddedApps.ask.disable-skill': {
    en: '{app} wants to switch off the skill “{subject}”',
    zh: '{app} 想要停用技能“{subject}”',
  },
  'embeddedApps.ask.disable-skill.action': { en: 'Switch off', zh: '停用' },
  'embeddedApps.ask.remove-plugin': {
    en: '{app} wants to remove the plugin “{subject}”',
    zh: '{app} 想要移除插件“{subject}”',
  },
  'embeddedApps.ask.remove-plugin.action': { en: 'Remove', zh: '移除' },
  'embeddedApps.ask.save-connector': {
    en: '{app} wants to save the connector “{subject}”',
    zh: '{app} 想要保存连接器“{subject}”',
  },
  'embeddedApps.ask.save-connector.action': { en: 'Save', zh: '保存' },
  'embeddedApps.ask.install-connector': {
    en: '{app} wants to install the connector “{subject}”',
    zh: '{app} 想要安装连接器“{subject}”',
  },
  'embeddedApps.ask.install-connector.action': { en: 'Install', zh: '安装' },
  'embeddedApps.ask.change-connector': {
    en: '{app} wants to change the connector “{subject}”',
    zh: '{app} 想要更改连接器“{subject}”',
  },
  'embeddedApps.ask.change-connector.action': { en: 'Change', zh: '更改' },
  'embeddedApps.ask.connect-connector': {
    en: '{app} wants to sign in to the connector “{subject}”',
    zh: '{app} 想要登录连接器“{subject}”',
  },
  'embeddedApps.ask.connect-connector.action': { en: 'Sign in', zh: '登录' },
  'embeddedApps.ask.disconnect-connector': {
    en: '{app} wants to sign out of the connector “{subject}”',
    zh: '{app} 想要退出连接器“{subject}”的登录',
  },
  'embeddedApps.ask.disconnect-connector.action': { en: 'Sign out', zh: '退出登录' },
  'embeddedApps.ask.skillSource': {
    en: 'It comes from {sites}. A skill tells the agent what to do and can contain programs.',
    zh: '它来自 {sites}。技能会指示助手执行操作，并且可能包含程序。',
  },
  'embeddedApps.ask.connectorRuns': {
    en: 'It runs or connects to: {sites}',
    zh: '它会运行或连接：{sites}',
  },
  'embeddedApps.ask.connectorSite': {
    en: 'The agent can then use {sites}, and sends it what a task needs.',
    zh: '之后助手可以使用 {sites}，并向其发送任务所需的内容。',
  },
  'embeddedApps.ask.text': {
    en: 'Agree only if you have just asked for this on the page.',
    zh: '仅当您刚刚在该页面上提出此要求时才同意。',
  },
  'embeddedApps.unencrypted': {
    en: 'This page is not encrypted: others on the network can read and change it. Ask your organisation to offer it over HTTPS.',
    zh: '此页面未加密，网络中的其他人可以读取和篡改其内容。请联系您的组织，改用 HTTPS 提供该页面。',
  },
  'embeddedApps.failed.download': {
    en: 'The page could not be downloaded. Check your connection and try again.',
    zh: '无法下载该页面。请检查网络连接后重试。',
  },
  'embeddedApps.failed.damaged': {
    en: 'The downloaded page is not the one that your organisation has configured. Tell your administrator.',
    zh: '下载的页面与组织配置的不一致。请告知管理员。',
  },
  'embeddedApps.failed.program': {
    en: 'The program that belongs to this page did not start. Tell whoever provides the page.',
    zh: '该页面附带的程序未能启动。请告知该页面的提供者。',
  },
  'embeddedApps.failed.sandbox': {
    en: 'This page comes with a program, and this computer has no sandbox to run it in.',
    zh: '该页面附带一个程序，但这台电脑没有可用于运行它的沙箱。',
  },
  'embeddedApps.failed.withdrawn': {
    en: 'Your organisation no longer offers this page.',
    zh: '您的组织已不再提供此页面。',
  },
} satisfies Texts;
