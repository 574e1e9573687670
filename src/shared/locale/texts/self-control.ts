import type { Texts } from '../texts.ts';

/** Texts with which agents and the result view describe the application's own controls. */
export const selfControlTexts = {
  'devizovev-connector.root.title': { en: 'This application', zh: '本应用' },
  'devizovev-connector.root.desc': {
    en: 'Everything that can be read or changed',
    zh: '可以读取或更改的全部内容',
  },
  'devizovev-connector.usage.title': { en: 'Usage', zh: '用量' },
  'devizovev-connector.usage.desc': {
    en: 'How many credits are used and left',
    zh: '积分的使用量和剩余量',
  },
  'devizovev-connector.feedback.title': { en: 'Feedback', zh: '反馈' },
  'devizovev-connector.feedback.desc': {
    en: 'The feedback dialog. Params: prefillContent',
    zh: '反馈窗口。参数：prefillContent',
  },

  'devizovev-connector.settings.title': { en: 'Settings', zh: '设置' },
  'devizovev-connector.settings.desc': { en: 'The list of settings pages', zh: '设置页面列表' },
  'devizovev-connector.settings.preferences.title': { en: 'General', zh: '通用' },
  'devizovev-connector.settings.preferences.desc': {
    en: 'Language, light or dark theme, and font',
    zh: '语言、浅色或深色主题、字体',
  },
  'devizovev-connector.settings.system.title': { en: 'System', zh: '系统' },
  'devizovev-connector.settings.system.desc': {
    en: 'Start at login, sleep, closing the window, notifications and sounds',
    zh: '登录时启动、休眠、关闭窗口、通知和提示音',
  },
  'devizovev-connector.settings.keyboard.title': { en: 'Keyboard shortcuts', zh: '键盘快捷键' },
  'devizovev-connector.settings.keyboard.desc': {
    en: 'The keys of all commands',
    zh: '所有命令的按键',
  },
  'devizovev-connector.settings.profile.title': { en: 'Account', zh: '账号' },
  'devizovev-connector.settings.profile.desc': {
    en: "The user's name, e-mail address and plan",
    zh: '用户的名称、邮箱和套餐',
  },
  'devizovev-connector.settings.experimental.title': { en: 'Experimental', zh: '实验功能' },
  'devizovev-connector.settings.experimental.desc': {
    en: 'Features that are being tried out',
    zh: '正在试用的功能',
  },
  'devizovev-connector.settings.voice.title': { en: 'Voice input', zh: '语音输入' },
  'devizovev-connector.settings.voice.desc': {
    en: 'Microphone and other settings of voice input',
    zh: '麦克风和其他语音输入设置',
  },
  'devizovev-connector.settings.models.desc': { en: 'AI models', zh: 'AI 模型' },
  'devizovev-connector.settings.network.desc': { en: 'Proxy and connection', zh: '代理和连接' },
  'devizovev-connector.settings.permissions.desc': {
    en: 'What agents may do without asking',
    zh: '助手无需询问即可执行的操作',
  },
  'devizovev-connector.settings.memory.desc': {
    en: 'What agents remember about the user',
    zh: '助手记住的用户信息',
  },
  'devizovev-connector.settings.security.desc': {
    en: 'Protection of secrets and files',
    zh: '机密信息和文件保护',
  },
  'devizovev-connector.settings.webSearch.desc': {
    en: 'The service with which agents search the web',
    zh: '助手用于搜索网页的服务',
  },
  'devizovev-connector.settings.about.desc': { en: 'Version and licences', zh: '版本和许可' },
  'devizovev-connector.settings.vm.title': { en: 'Virtual machine', zh: '虚拟机' },
  'devizovev-connector.settings.vm.desc': {
    en: 'The virtual machine in which commands may run',
    zh: '可用于运行命令的虚拟机',
  },
  'devizovev-connector.macPermissions.title': { en: 'System permissions', zh: '系统权限' },
  'devizovev-connector.macPermissions.desc': {
    en: 'What macOS allows this application to do',
    zh: 'macOS 允许本应用执行的操作',
  },
  'devizovev-connector.macPermissions.drag': {
    en: 'Drag the application from the Finder window into the list in System Settings, and switch it on there.',
    zh: '将应用从访达窗口拖到“系统设置”的列表中，并在那里将其打开。',
  },
  'devizovev-connector.macPermissions.switchOn': {
    en: 'Switch the application on in the list in System Settings, where it may be called “Terminal”.',
    zh: '请在“系统设置”的列表中打开本应用，它在那里可能显示为“终端”。',
  },

  'devizovev-connector.unknownError': { en: 'Something went wrong', zh: '出现未知错误' },
  'devizovev-connector.openedPageInApp': { en: 'Opened', zh: '已打开' },
  'devizovev-connector.enabledSummary': { en: 'Switched on', zh: '已开启' },
  'devizovev-connector.disabledSummary': { en: 'Switched off', zh: '已关闭' },
  'devizovev-connector.connectedSummary': { en: 'Connected', zh: '已连接' },
  'devizovev-connector.disconnectedSummary': { en: 'Disconnected', zh: '已断开连接' },
  'devizovev-connector.executeSummary': { en: 'Done', zh: '已执行' },
  'devizovev-connector.addSummary': { en: 'Added', zh: '已添加' },
  'devizovev-connector.removeSummary': { en: 'Removed', zh: '已移除' },
  'devizovev-connector.doneSummary': { en: 'Changed', zh: '已更改' },
  'devizovev-connector.meta.operation': { en: 'Operation', zh: '操作' },
  'devizovev-connector.meta.name': { en: 'Name', zh: '名称' },

  'devizovev-connector.approve.change': { en: 'Change “{name}”?', zh: '更改“{name}”？' },
  'devizovev-connector.approve.enable': { en: 'Switch on “{name}”?', zh: '开启“{name}”？' },
  'devizovev-connector.approve.disable': { en: 'Switch off “{name}”?', zh: '关闭“{name}”？' },
  'devizovev-connector.approve.install': { en: 'Install “{name}”?', zh: '安装“{name}”？' },
  'devizovev-connector.approve.uninstall': { en: 'Remove “{name}”?', zh: '移除“{name}”？' },
  'devizovev-connector.approve.connect': { en: 'Sign in to “{name}”?', zh: '登录“{name}”？' },
  'devizovev-connector.approve.disconnect': {
    en: 'Sign out of “{name}”?',
    zh: '退出登录“{name}”？',
  },
  'devizovev-connector.approve.open': { en: 'Open “{name}”?', zh: '打开“{name}”？' },
} satisfies Texts;
