import type { Texts } from '#shared/locale/texts.ts';

/** Loads with the settings and the views of applications. */
export const pageTexts = {
  'applicationSettings.title': { en: 'Settings', zh: '设置' },
  'applicationSettings.saving': { en: 'Saving', zh: '正在保存' },
  'applicationSettings.updateFailed': {
    en: 'The change could not be saved. Try again.',
    zh: '无法保存更改，请重试。',
  },
  'applicationSettings.unsupportedField': {
    en: 'This version can’t show this setting. Update the application.',
    zh: '当前版本无法显示此设置，请更新应用程序。',
  },
  'applicationSettings.invalidNumber': { en: 'Enter a valid number.', zh: '请输入有效的数字。' },
  'applicationSettings.tooSmall': {
    en: 'Enter at least {min}.',
    zh: '请输入不小于 {min} 的数字。',
  },
  'applicationSettings.tooLarge': { en: 'Enter at most {max}.', zh: '请输入不大于 {max} 的数字。' },
  'applicationSettings.tooFew': {
    en: { one: 'Enter at least {count} line.', other: 'Enter at least {count} lines.' },
    zh: '请至少输入 {count} 行。',
  },
  'applicationSettings.tooMany': {
    en: { one: 'Enter at most {count} line.', other: 'Enter at most {count} lines.' },
    zh: '最多输入 {count} 行。',
  },
  'applicationSettings.duplicate': {
    en: 'Each line may appear only once.',
    zh: '每一行只能出现一次。',
  },
  'applicationSettings.itemTooShort': {
    en: {
      one: 'Each line needs at least {count} character.',
      other: 'Each line needs at least {count} characters.',
    },
    zh: '每行至少需要 {count} 个字符。',
  },
  'applicationSettings.itemTooLong': {
    en: {
      one: 'Each line may have at most {count} character.',
      other: 'Each line may have at most {count} characters.',
    },
    zh: '每行最多 {count} 个字符。',
  },
  'applicationSettings.itemPattern': {
    en: 'One of the lines is not allowed.',
    zh: '有一行的内容不符合要求。',
  },
  'applicationSettings.onePerLine': { en: 'One entry per line', zh: '每行一项' },
  'applicationSettings.chooseFile': { en: 'Choose a file', zh: '选择文件' },
  'applicationSettings.chooseFolder': { en: 'Choose a folder', zh: '选择文件夹' },
  'applicationSettings.noPath': { en: 'Nothing chosen', zh: '未选择' },
  'applicationSettings.clear': { en: 'Clear “{name}”', zh: '清除“{name}”' },
  'applicationSettings.passwordSet': { en: 'Saved', zh: '已保存' },
  'applicationSettings.pressKeys': { en: 'Press the keys', zh: '请按下组合键' },

  'nkapps.notInstalled': { en: 'This app is no longer installed', zh: '此应用已卸载' },
  'nkapps.notInstalled.text': {
    en: 'Install it again to go on. What it has stored may still be there.',
    zh: '重新安装即可继续使用，它保存的内容可能仍然存在。',
  },
  'nkapps.disabled': { en: 'This app is switched off', zh: '此应用已停用' },
  'nkapps.disabled.text': { en: 'Switch it on to go on.', zh: '启用后即可继续使用。' },
  'nkapps.signIn': {
    en: 'Sign in to “{name}” with your account?',
    zh: '使用您的账号登录“{name}”？',
  },
  'nkapps.signIn.text': {
    en: 'Its maker then learns who you are, and can use what you have allowed in your account.',
    zh: '应用提供者将得知您的身份，并可使用您已授权的账号内容。',
  },
  'nkapps.signIn.action': { en: 'Sign in', zh: '登录' },
  'nkapps.noAccess': { en: 'This app may not use your account', zh: '此应用无权使用您的账号' },
  'nkapps.noAccess.text': {
    en: 'Allow it under “Access to your account” in the app’s menu.',
    zh: '请在该应用菜单的“账号访问权限”中允许。',
  },
  'nkapps.incompatible': {
    en: 'This app doesn’t fit this version',
    zh: '此应用与当前版本不兼容',
  },
  'nkapps.incompatible.text': {
    en: 'Look for an update of the app, or update NuvikWork.',
    zh: '请检查该应用是否有更新，或更新努维办公。',
  },
  'nkapps.activationFailed': { en: 'This app could not start', zh: '此应用无法启动' },
  'nkapps.activationFailed.text': {
    en: 'Try again. If that doesn’t help, switch the app off and on.',
    zh: '请重试。如果仍有问题，请停用后重新启用该应用。',
  },
  'nkapps.agentDock': { en: 'Conversation with the app’s agent', zh: '与应用助手的对话' },
  'nkapps.agentDock.viewConversation': { en: 'Show the conversation', zh: '显示对话' },
  'nkapps.agentDock.hideConversation': { en: 'Hide the conversation', zh: '隐藏对话' },
  'nkapps.agentDock.new': { en: 'New conversation', zh: '新对话' },
  'nkapps.waiting': { en: 'Waiting requests of the app', zh: '应用等待处理的请求' },
  'nkapps.waiting.pause': { en: 'Pause', zh: '暂停' },
  'nkapps.surface.open': { en: 'Open in the main window', zh: '在主窗口中打开' },
  'nkapps.surface.drop': {
    en: 'Drop the files to give them to the agent',
    zh: '松开即可将文件交给助手',
  },
  'nkapps.surface.refused': {
    en: 'The agent takes up to 20 files of this computer.',
    zh: '助手最多可接收 20 个本机文件。',
  },
  'nkapps.released': { en: 'The app has closed this file', zh: '应用已关闭此文件' },
  'nkapps.released.text': {
    en: 'It may be open in another program now.',
    zh: '文件可能已在其他程序中打开。',
  },
  'nkapps.loading': { en: 'Getting the app ready', zh: '正在准备应用' },
  'nkapps.show': { en: 'Show the app', zh: '查看应用' },

  'agents.taskDeeplink.confirmTitle': {
    en: 'Open a task with this app?',
    zh: '使用此应用打开任务？',
  },
  'agents.taskDeeplink.installDescription': {
    en: '“{name}” has to be installed first.',
    zh: '需要先安装“{name}”。',
  },
  'agents.taskDeeplink.enableDescription': {
    en: '“{name}” is switched off. Switch it on to use it in the task.',
    zh: '“{name}”已停用，启用后才能在任务中使用。',
  },
  'agents.taskDeeplink.installAction': { en: 'Install', zh: '安装' },
  'agents.taskDeeplink.enableAction': { en: 'Switch on', zh: '启用' },
  'agents.taskDeeplink.preparing': { en: 'Preparing…', zh: '正在准备…' },
  'agents.taskDeeplink.cancel': { en: 'Cancel', zh: '取消' },
  'agents.taskDeeplink.retry': { en: 'Try again', zh: '重试' },
  'agents.taskDeeplink.prepareFailed': {
    en: 'The app could not be prepared.',
    zh: '无法准备该应用。',
  },
} satisfies Texts;
