import type { Texts } from '../texts.ts';

/** Texts of the plugin screens. */
export const pluginsTexts = {
  'plugins.title': { en: 'Plugins', zh: '插件' },
  'plugins.text': {
    en: 'A plugin brings skills, commands and connectors for one kind of work. Type / in a message to use its commands.',
    zh: '插件为某类工作提供技能、命令和连接器。在消息中输入 / 即可使用其命令。',
  },
  'plugins.search': { en: 'Search plugins', zh: '搜索插件' },
  'plugins.noMatch': { en: 'No matching plugins', zh: '没有匹配的插件' },
  'plugins.tabs': { en: 'Where the plugins come from', zh: '插件来源' },
  'plugins.marketTab': { en: 'Market', zh: '插件市场' },
  'plugins.enterpriseTab': { en: 'Organisation', zh: '组织' },
  'plugins.customTab': { en: 'Installed', zh: '已安装' },
  'plugins.tabCountAria': {
    en: { one: '{count} plugin', other: '{count} plugins' },
    zh: '{count} 个插件',
  },
  'plugins.market.empty': { en: 'No plugins here yet', zh: '这里还没有插件' },
  'plugins.none': { en: 'No plugins yet', zh: '还没有插件' },
  'plugins.none.text': {
    en: 'Install one from the market, or from a file that somebody gave you.',
    zh: '从市场安装，或使用他人提供的文件安装。',
  },

  'plugins.add': { en: 'Add a plugin', zh: '添加插件' },
  'plugins.add.link': { en: 'From a link…', zh: '通过链接…' },
  'plugins.add.file': { en: 'From a zip file…', zh: '从 ZIP 文件…' },
  'plugins.add.folder': { en: 'From a folder…', zh: '从文件夹…' },
  'plugins.install.title': { en: 'Install “{name}”?', zh: '安装“{name}”？' },
  'plugins.install.trust': {
    en: 'Its instructions guide the agent, and its programs run with your rights. Install only what comes from people you trust.',
    zh: '其说明会指导助手，其程序以您的权限运行。请只安装可信来源的内容。',
  },
  'plugins.programs': { en: 'Runs on this computer', zh: '在本机运行' },
  'plugins.program.hook': {
    en: 'By itself, at “{event}”',
    zh: '在“{event}”时自动运行',
  },
  'plugins.program.connector': { en: 'Connector “{name}”', zh: '连接器“{name}”' },
  'plugins.hooks.title': {
    en: 'Install “{name}”, which runs programs by itself?',
    zh: '“{name}”会自行运行程序。仍要安装吗？',
  },
  'plugins.hooks.text': {
    en: 'They run with your rights. Install it only if you trust its maker.',
    zh: '这些程序以您的权限运行。请仅在信任其开发者时安装。',
  },
  'plugins.install.replaces': {
    en: 'This takes the place of the installed plugin of that name. It does not get the keys that you have entered there.',
    zh: '这会取代已安装的同名插件。您在其中填写的密钥不会转交给它。',
  },

  'plugins.contents.skills': {
    en: { one: '{count} skill', other: '{count} skills' },
    zh: '{count} 个技能',
  },
  'plugins.contents.commands': {
    en: { one: '{count} command', other: '{count} commands' },
    zh: '{count} 个命令',
  },
  'plugins.contents.connectors': {
    en: { one: '{count} connector', other: '{count} connectors' },
    zh: '{count} 个连接器',
  },

  'plugins.use': { en: 'Use', zh: '使用' },
  'plugins.useUnavailable': {
    en: 'This plugin is not installed any more.',
    zh: '该插件已不在安装列表中。',
  },
  'plugins.useDisabled': {
    en: 'This plugin is switched off. Switch it on to use it.',
    zh: '该插件已停用，启用后即可使用。',
  },
  'plugins.detail.openFolder': { en: 'Open its folder', zh: '打开所在文件夹' },
  'plugins.detail.customise': { en: 'Make a copy to change', zh: '创建可修改的副本' },
  'plugins.detail.customised': { en: 'The copy is installed', zh: '副本已安装' },
  'plugins.detail.about': { en: 'About', zh: '简介' },
  'plugins.detail.skills': { en: 'Skills', zh: '技能' },
  'plugins.detail.skills.text': {
    en: 'The agent uses them when they fit.',
    zh: '助手会在合适时使用。',
  },
  'plugins.detail.commands': { en: 'Commands', zh: '命令' },
  'plugins.detail.commands.text': {
    en: 'Click one to write it into a new task.',
    zh: '点击即可将其写入新任务。',
  },
  'plugins.detail.connectors': { en: 'Connectors', zh: '连接器' },
  'plugins.detail.connectors.text': {
    en: 'They give the agent access to other apps. Each stays off until you switch it on.',
    zh: '连接器让助手访问其他应用。默认关闭，需手动启用。',
  },
  'plugins.connector.required': { en: 'Needed for this plugin', zh: '此插件需要' },
  'plugins.connector.missing': {
    en: 'This plugin needs a connector that is off: {names}',
    zh: '此插件需要的连接器尚未启用：{names}',
  },
  'plugins.connector.switchOn': { en: 'Switch on', zh: '启用' },
  'plugins.connector.enterKeys': { en: 'Enter keys', zh: '填写密钥' },
  'plugins.connector.signIn': { en: 'Sign in', zh: '登录' },
  'plugins.connector.cancelSignIn': { en: 'Cancel', zh: '取消' },
  'plugins.connector.retry': { en: 'Reconnect', zh: '重新连接' },
  'plugins.connector.off': { en: 'Off', zh: '已关闭' },
  'plugins.connector.on': { en: 'Connected', zh: '已连接' },
  'plugins.connector.connecting': { en: 'Connecting…', zh: '正在连接…' },
  'plugins.connector.needsKeys': { en: 'Needs a key', zh: '需要密钥' },
  'plugins.connector.needsSignIn': { en: 'Needs you to sign in', zh: '需要登录' },
  'plugins.connector.signingIn': {
    en: 'Finish signing in in your browser',
    zh: '请在浏览器中完成登录',
  },
  'plugins.connector.failed': { en: 'Cannot connect', zh: '无法连接' },
  'plugins.reach': { en: 'What it may do', zh: '权限' },
  'plugins.reach.text': {
    en: 'The agent follows the plugin with the permissions of your task and asks before anything that needs your approval. Programs that the plugin starts itself need your approval once.',
    zh: '助手在当前任务的权限内使用插件，需要批准的操作会先询问。插件自行启动的程序需批准一次。',
  },
  'plugins.files': { en: 'Files', zh: '文件' },
  'plugins.outside.title': {
    en: 'Open a file outside the plugin?',
    zh: '打开插件以外的文件？',
  },
  'plugins.outside.open': { en: 'Open', zh: '打开' },

  'plugins.remove': { en: 'Remove', zh: '移除' },
  'plugins.remove.title': { en: 'Remove “{name}”?', zh: '移除“{name}”？' },
  'plugins.remove.text': {
    en: 'Its skills, commands and connectors are removed, and so are the keys that you entered.',
    zh: '其技能、命令和连接器以及已填写的密钥都会被移除。',
  },
  'plugins.installed': { en: '“{name}” is installed', zh: '“{name}”已安装' },
  'plugins.updated': { en: '“{name}” is up to date', zh: '“{name}”已更新' },

  'plugins.installErrors.packageIntegrityFailed': {
    en: 'The package is damaged or was changed on the way. Nothing was installed.',
    zh: '安装包已损坏或在传输中被更改，未进行安装。',
  },
  'plugins.installErrors.viewDetails': { en: 'Details', zh: '查看详情' },
  'plugins.installErrors.detailTitle': { en: 'The package was refused', zh: '安装包未通过检查' },
  'plugins.installErrors.detailHint': {
    en: 'Send these details to whoever published the plugin.',
    zh: '请将以下详情发送给插件的发布者。',
  },
  'plugins.installErrors.copyDetail': { en: 'Copy details', zh: '复制详情' },
  'plugins.installErrors.copied': { en: 'Details copied', zh: '已复制详情' },
  'plugins.installErrors.close': { en: 'Close', zh: '关闭' },
} satisfies Texts;
