import type { Texts } from '../texts.ts';

/** Texts of editions, preferences, changeable shortcuts and the window's own warnings. */
export const preferenceTexts = {
  'modes.heading': {
    en: 'Each line of work has its own tasks, except those in the background',
    zh: '每个场景的任务相互独立，后台任务除外',
  },
  'modes.title': { en: 'Edition', zh: '工作场景' },
  'modes.current': { en: 'Edition: {name}', zh: '工作场景：{name}' },
  'modes.closed': {
    en: 'This edition is not available to your account.',
    zh: '您的账号无法使用此工作场景。',
  },
  'modes.failed': {
    en: 'Couldn’t switch the edition. Check your connection and try again.',
    zh: '无法切换工作场景。请检查网络后重试。',
  },
  'modes.discountStarts': {
    en: 'Discount starts: {day}, {time}',
    zh: '优惠开始时间：{day} {time}',
  },

  'notifications.setting': { en: 'Show system notifications', zh: '显示系统通知' },
  'notifications.setting.text': {
    en: 'When a task that you are not looking at finishes or needs your answer.',
    zh: '您未在查看的任务完成或需要您回复时通知。',
  },
  'notifications.open': { en: 'Open', zh: '打开' },
  'notifications.refused': {
    en: 'Your system does not show our notifications, so you will not hear when a task needs you.',
    zh: '系统未允许显示本应用的通知，任务需要您处理时您将不会收到提醒。',
  },
  'notifications.openSettings': { en: 'Open the system settings', zh: '打开系统设置' },
  'sounds.setting': { en: 'Play sounds', zh: '播放提示音' },
  'sounds.setting.text': {
    en: 'When a task in the background finishes or needs you.',
    zh: '后台任务完成或需要您处理时播放。',
  },

  'creditAlert.title': { en: 'Warn me when little is left', zh: '余量不足时提醒我' },
  'creditAlert.text': {
    en: 'Applies only if your account has a limit.',
    zh: '仅在账号设有额度上限时生效。',
  },
  'creditAlert.threshold': { en: 'Warn at this amount', zh: '提醒阈值' },
  'creditAlert.threshold.text': {
    en: 'Leave it empty to be warned at a tenth of the limit.',
    zh: '留空则在剩余十分之一时提醒。',
  },

  'shortcuts.dialog': { en: 'Shortcut for {command}', zh: '“{command}”的快捷键' },
  'shortcuts.edit': { en: 'Edit the shortcut for {command}', zh: '编辑“{command}”的快捷键' },
  'shortcuts.none': { en: 'Not set', zh: '未设置' },
  'shortcuts.change': { en: 'Change shortcut', zh: '更改快捷键' },
  'shortcuts.addSecond': { en: 'Add a second shortcut', zh: '添加备用快捷键' },
  'shortcuts.removeSecond': { en: 'Remove the second shortcut', zh: '移除备用快捷键' },
  'shortcuts.resetAll': { en: 'Restore defaults', zh: '恢复默认' },
  'shortcuts.press': { en: 'Press the new keys', zh: '请按下新的组合键' },
  'shortcuts.save': { en: 'Save', zh: '保存' },
  'shortcuts.needsModifier': {
    en: 'Hold {key} or Alt too, or use a function key.',
    zh: '请同时按住 {key} 或 Alt，或使用功能键。',
  },
  'shortcuts.reserved': {
    en: 'These keys are reserved. Choose others.',
    zh: '该组合键已被保留，请选择其他组合。',
  },
  'shortcuts.taken': {
    en: '“{command}” already uses these keys.',
    zh: '“{command}”已使用该组合键。',
  },

  'preferences.language.label': { en: 'Language', zh: '语言' },
  'preferences.language.description': {
    en: 'For menus, buttons and messages of the application.',
    zh: '用于应用的菜单、按钮和提示。',
  },
  'experimental.processFolding.label': { en: 'Steps in a conversation', zh: '对话中的步骤' },
  'experimental.processFolding.description': {
    en: 'Choose how much of the agent’s work you see.',
    zh: '选择显示多少助手的工作过程。',
  },
  'experimental.processFolding.options.result': { en: 'Fold long lists', zh: '折叠较长的列表' },
  'experimental.processFolding.options.process': { en: 'Show every step', zh: '显示全部步骤' },
  'experimental.title': { en: 'Experimental', zh: '实验功能' },
  'experimental.description': {
    en: 'Try features before they are finished.',
    zh: '抢先试用尚在开发的功能。',
  },
  'quickpick.title': { en: 'Quick pick', zh: '快捷唤起' },
  'quickpick.description': {
    en: 'Start a task from any application.',
    zh: '在任意应用中发起任务。',
  },
  'voiceInput.title': { en: 'Voice input', zh: '语音输入' },
  'voiceInput.description': { en: 'Speak instead of typing.', zh: '用语音代替打字。' },
  'zuvadez.title': { en: 'Screen capture', zh: '屏幕截图' },
  'zuvadez.description': {
    en: 'Show the agent what is on your screen.',
    zh: '向助手展示屏幕上的内容。',
  },

  'permissions.title': { en: 'System permissions', zh: '系统权限' },
  'permissions.description': {
    en: 'Change these in the settings of your operating system.',
    zh: '请在操作系统的设置中更改这些权限。',
  },
  'permissions.system.granted': { en: 'Allowed', zh: '已允许' },
  'permissions.system.notGranted': { en: 'Not allowed', zh: '未允许' },
  'permissions.system.microphone': { en: 'Microphone', zh: '麦克风' },
  'permissions.system.microphone.text': { en: 'For voice input', zh: '用于语音输入' },
  'permissions.system.screenCapture': { en: 'Screen recording', zh: '屏幕录制' },
  'permissions.system.screenCapture.text': { en: 'For screen captures', zh: '用于屏幕截图' },
  'permissions.system.accessibility': { en: 'Accessibility', zh: '辅助功能' },
  'permissions.system.accessibility.text': {
    en: 'For shortcuts in other applications',
    zh: '用于在其他应用中使用快捷键',
  },

  'dmgMount.warning': {
    en: 'The application is running from its disk image. Drag it to Applications and open it there.',
    zh: '应用正在从磁盘映像运行。请将其拖入“应用程序”文件夹后再打开。',
  },
  'dmgMount.dismiss': { en: 'Dismiss', zh: '关闭' },
  'taskEnvironment.offlineReturnHome': {
    en: 'The task was closed, because its device went offline.',
    zh: '任务所在的设备已离线，已返回首页。',
  },
  'taskEnvironment.unavailableReturnHome': {
    en: 'The task was closed, because its device is unavailable.',
    zh: '任务所在的设备不可用，已返回首页。',
  },
} satisfies Texts;
