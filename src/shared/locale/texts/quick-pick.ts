import type { Texts } from '../texts.ts';

/** Texts of the quick pick and of the shortcuts that work in any program. */
export const quickPickTexts = {
  'quickPick.placeholder': { en: 'What should the agent do?', zh: '想让助手做什么？' },
  'quickPick.label': { en: 'New task', zh: '新任务' },
  'quickPick.tasks': { en: 'Recent tasks', zh: '最近的任务' },
  'quickPick.scheduled': { en: 'Scheduled', zh: '定时' },
  'quickPick.untitled': { en: 'Untitled task', zh: '未命名任务' },
  'quickPick.running': { en: 'Working', zh: '进行中' },
  'quickPick.waiting': { en: 'Waiting for you', zh: '等待您处理' },
  'quickPick.start': { en: 'Start task', zh: '开始任务' },
  'quickPick.open': { en: 'Open task', zh: '打开任务' },
  'quickPick.choose': { en: 'Choose', zh: '选择' },
  'quickPick.close': { en: 'Close', zh: '关闭' },
  'quickPick.empty': {
    en: 'Type a request and press Enter. You will be told when it is done.',
    zh: '输入需求并按回车键。完成后会通知您。',
  },
  'quickPick.signIn.text': {
    en: 'Sign in to start tasks from here.',
    zh: '登录后即可在此发起任务。',
  },
  'quickPick.signIn': { en: 'Open {product}', zh: '打开 {product}' },

  'floatingTask.failed': {
    en: 'The task could not be started. Try again.',
    zh: '无法开始任务。请重试。',
  },
  'workbenchSurface.sidePanelEmpty': { en: 'Nothing to show here yet', zh: '暂无内容' },

  'globalShortcuts.title': { en: 'In any program', zh: '在任意程序中' },
  'globalShortcuts.quickPick': { en: 'Start a task', zh: '发起任务' },
  'globalShortcuts.quickPick.text': {
    en: 'Opens a small window for a new task, whichever program you are in.',
    zh: '无论您正在使用哪个程序，都会打开一个用于新建任务的小窗口。',
  },
  'globalShortcuts.doubleTap': { en: '{key} twice', zh: '按两次 {key}' },
  'globalShortcuts.useDoubleTap': { en: 'Press {key} twice', zh: '改为按两次 {key}' },
  'globalShortcuts.state.taken': {
    en: 'Another program uses {keys}. Choose other keys.',
    zh: '{keys} 已被其他程序占用。请选择其他按键。',
  },
  'globalShortcuts.state.invalid': {
    en: '{keys} can’t be used in other programs. Choose other keys.',
    zh: '{keys} 无法在其他程序中使用。请选择其他按键。',
  },
  'globalShortcuts.state.unsupported': {
    en: 'This system doesn’t let applications use shortcuts in other programs.',
    zh: '此系统不允许应用在其他程序中使用快捷键。',
  },
  'globalShortcuts.state.permission': {
    en: 'Allow {product} under Accessibility in the system settings first.',
    zh: '请先在系统设置的“辅助功能”中允许 {product}。',
  },

  'zuvadez.shortcut': { en: 'Shortcut', zh: '快捷键' },
  'zuvadez.shortcut.text': {
    en: 'Attaches the window in front to your message.',
    zh: '将最前面的窗口附加到您的消息中。',
  },
  'zuvadez.off': { en: 'Off', zh: '关闭' },
  'zuvadez.unsupported.version': {
    en: 'This needs macOS {version} or later.',
    zh: '需要 macOS {version} 或更高版本。',
  },
  'zuvadez.unsupported.platform': { en: 'This works only on macOS.', zh: '仅支持 macOS。' },
  'zuvadez.notRegistered': {
    en: 'The shortcut doesn’t work yet. Allow {product} under Accessibility in the system settings, or choose other keys.',
    zh: '快捷键尚未生效。请在系统设置的“辅助功能”中允许 {product}，或选择其他按键。',
  },
  'zuvadez.failed': {
    en: 'The window could not be captured. Try again.',
    zh: '无法截取该窗口。请重试。',
  },
  'zuvadez.failed.permission': {
    en: 'Allow {product} under Screen Recording in the system settings, then try again.',
    zh: '请在系统设置的“屏幕录制”中允许 {product}，然后重试。',
  },
} satisfies Texts;
