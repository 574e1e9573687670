import type { Texts } from '../texts.ts';

/** Names what agents can read and change, for the user and for the model. */
export const selfControlFamilyTexts = {
  'devizovev-connector.connectors.title': { en: 'Connectors', zh: '连接器' },
  'devizovev-connector.connectors.desc': {
    en: 'All connectors and whether they work',
    zh: '全部连接器及其状态',
  },
  'devizovev-connector.connectors.apple.title': { en: 'Apple apps', zh: 'Apple 应用' },
  'devizovev-connector.connectors.apple.desc': {
    en: 'Connectors to Calendar, Contacts, Mail, Notes and Reminders on macOS',
    zh: 'macOS 日历、通讯录、邮件、备忘录和提醒事项的连接器',
  },
  'devizovev-connector.connectors.apple.part.desc': {
    en: 'The connector to one of the Apple apps',
    zh: '某个 Apple 应用的连接器',
  },
  'devizovev-connector.connectors.google.title': { en: 'Google', zh: 'Google' },
  'devizovev-connector.connectors.google.desc': {
    en: 'Your Gmail, Calendar, Drive and documents',
    zh: '您的 Gmail、日历、云端硬盘和文档',
  },
  'devizovev-connector.connectors.google.part.desc': {
    en: 'One part of the Google connector, such as mail',
    zh: 'Google 连接器的一部分，例如邮件',
  },
  'devizovev-connector.connectors.ms365.title': { en: 'Microsoft 365', zh: 'Microsoft 365' },
  'devizovev-connector.connectors.ms365.desc': {
    en: 'Your Outlook, OneDrive, Teams and more',
    zh: '您的 Outlook、OneDrive、Teams 等',
  },
  'devizovev-connector.connectors.ms365.part.desc': {
    en: 'One part of the Microsoft 365 connector, such as mail',
    zh: 'Microsoft 365 连接器的一部分，例如邮件',
  },
  'devizovev-connector.connectors.browser.title': { en: 'Browser', zh: '浏览器' },
  'devizovev-connector.connectors.browser.desc': {
    en: 'Lets the agent use the pages in your own browser',
    zh: '让助手使用您浏览器中的网页',
  },
  'devizovev-connector.connectors.computerUse.title': { en: 'Computer use', zh: '电脑操作' },
  'devizovev-connector.connectors.computerUse.desc': {
    en: 'Lets the agent control the screen. Only you can switch it on',
    zh: '让助手控制屏幕。只能由您本人开启',
  },
  'devizovev-connector.connectors.market.title': { en: 'Connector market', zh: '连接器市场' },
  'devizovev-connector.connectors.market.desc': {
    en: 'Connectors that can be installed',
    zh: '可以安装的连接器',
  },
  'devizovev-connector.connectors.market.server.desc': {
    en: 'A connector from the market',
    zh: '市场中的连接器',
  },
  'devizovev-connector.connectors.custom.title': { en: 'Your own connectors', zh: '自定义连接器' },
  'devizovev-connector.connectors.custom.desc': {
    en: 'Connectors that you have added yourself',
    zh: '您自行添加的连接器',
  },
  'devizovev-connector.connectors.custom.server.desc': {
    en: 'A connector that you have added yourself',
    zh: '您自行添加的某个连接器',
  },
  'devizovev-connector.channels.title': { en: 'Messaging channels', zh: '消息渠道' },
  'devizovev-connector.channels.desc': {
    en: 'Chat platforms on which people can reach the agent',
    zh: '可以联系助手的聊天平台',
  },
  'devizovev-connector.channels.one.desc': {
    en: 'The connection to one chat platform',
    zh: '与某个聊天平台的连接',
  },
  'devizovev-connector.channels.pairing.desc': {
    en: 'Who may write to the agent on a chat platform',
    zh: '谁可以在聊天平台上给助手发消息',
  },
  'devizovev-connector.channels.admit': {
    en: 'Let somebody write to the agent?',
    zh: '允许他人给助手发消息？',
  },
  'devizovev-connector.channels.admit.text': {
    en: 'Whoever is allowed can give the agent tasks on this computer.',
    zh: '获得允许的人可以让助手在这台电脑上执行任务。',
  },
  'devizovev-connector.channels.sender': { en: 'Sender', zh: '发送者' },
  'devizovev-connector.channels.group': {
    en: 'everybody in the group “{name}”',
    zh: '群聊“{name}”中的所有人',
  },
  'devizovev-connector.channels.anyone': {
    en: 'anyone with the new pairing code',
    zh: '持有新配对码的任何人',
  },
  'devizovev-connector.tasks.title': { en: 'Tasks', zh: '任务' },
  'devizovev-connector.tasks.desc': { en: 'Your tasks and their progress', zh: '您的任务及其进展' },
  'devizovev-connector.tasks.one.desc': {
    en: 'One task: its latest messages and what it waits for',
    zh: '某个任务的最新消息和待处理请求',
  },
  'devizovev-connector.cron.title': { en: 'Scheduled tasks', zh: '定时任务' },
  'devizovev-connector.cron.desc': { en: 'Tasks that run at set times', zh: '按时间运行的任务' },
  'devizovev-connector.cron.one.desc': { en: 'One scheduled task', zh: '某个定时任务' },
  'devizovev-connector.plugins.title': { en: 'Plugins', zh: '插件' },
  'devizovev-connector.plugins.desc': {
    en: 'Installed and available plugins',
    zh: '已安装和可用的插件',
  },
  'devizovev-connector.plugins.one.desc': { en: 'One plugin', zh: '某个插件' },
  'devizovev-connector.skills.title': { en: 'Skills', zh: '技能' },
  'devizovev-connector.skills.desc': { en: 'Your skills', zh: '您的技能' },
  'devizovev-connector.skills.market.desc': {
    en: 'Skills that can be installed',
    zh: '可以安装的技能',
  },
  'devizovev-connector.skills.one.desc': { en: 'One of your skills', zh: '您的某个技能' },
} satisfies Texts;
