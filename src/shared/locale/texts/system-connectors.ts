import type { Texts } from '../texts.ts';

/** Texts of the connectors to the system's applications, and of the switch that lets other programs control this one. */
export const systemConnectorsTexts = {
  'appleConnectors.group': { en: 'Apps on this Mac', zh: '此 Mac 上的应用' },
  'appleConnectors.calendar': { en: 'Calendar', zh: '日历' },
  'appleConnectors.calendar.text': {
    en: 'The agent can read your calendars, and create and delete events.',
    zh: '助手可以查看您的日历，并创建和删除日程。',
  },
  'appleConnectors.contacts': { en: 'Contacts', zh: '通讯录' },
  'appleConnectors.contacts.text': {
    en: 'The agent can look people up and add contacts.',
    zh: '助手可以查找联系人，并添加新的联系人。',
  },
  'appleConnectors.mail': { en: 'Mail', zh: '邮件' },
  'appleConnectors.mail.text': {
    en: 'The agent can read your messages and write drafts. It does not send them.',
    zh: '助手可以阅读您的邮件并撰写草稿，但不会发送邮件。',
  },
  'appleConnectors.notes': { en: 'Notes', zh: '备忘录' },
  'appleConnectors.notes.text': {
    en: 'The agent can read your notes and write new ones.',
    zh: '助手可以阅读您的备忘录，并新建备忘录。',
  },
  'appleConnectors.reminders': { en: 'Reminders', zh: '提醒事项' },
  'appleConnectors.reminders.text': {
    en: 'The agent can read, create, complete and delete reminders.',
    zh: '助手可以查看、创建、完成和删除提醒事项。',
  },
  'appleConnectors.waiting': {
    en: 'Answer the question of macOS',
    zh: '请在 macOS 的提示中作出选择',
  },
  'appleConnectors.denied': {
    en: 'macOS does not allow access to {app}. Open System Settings > Privacy & Security > Automation, allow it there, where this application may be called “Terminal”, then switch this on again.',
    zh: 'macOS 不允许访问“{app}”。请打开“系统设置 > 隐私与安全性 > 自动化”允许访问（本应用在那里可能显示为“终端”），然后重新开启此项。',
  },

  'desktopControl.title': { en: 'Control by other programs', zh: '允许其他程序控制' },
  'desktopControl.text': {
    en: 'Programs that you start on this computer can run tasks here, read their answers and operate these windows.',
    zh: '您在此电脑上启动的程序可以在这里运行任务、读取结果并操作这些窗口。',
  },
  'desktopControl.warning': {
    en: 'Any program that runs under your user account can now act as you in this application. Switch this off when you no longer need it.',
    zh: '以您的用户账户运行的任何程序现在都可以在本应用中代表您操作。不再需要时，请关闭此项。',
  },
  'desktopControl.confirm.title': {
    en: 'Let other programs control this application?',
    zh: '允许其他程序控制本应用吗？',
  },
  'desktopControl.confirm.text': {
    en: 'Every program that runs under your user account could then start tasks, read your conversations and click in these windows, as if it were you. Switch this on only if you use a program that needs it.',
    zh: '开启后，以您的用户账户运行的任何程序都可以像您本人一样启动任务、读取您的对话并在这些窗口中点击。仅当您使用的程序需要此功能时才开启。',
  },
  'desktopControl.confirm.button': { en: 'Allow control', zh: '允许控制' },
  'desktopControl.server': {
    en: 'Add this MCP server to the program that should control the application:',
    zh: '请在需要控制本应用的程序中添加此 MCP 服务器：',
  },
  'desktopControl.copy': { en: 'Copy the configuration', zh: '复制配置' },
  'desktopControl.notRunning': {
    en: 'The connection for other programs could not be opened. Switch this off and on again.',
    zh: '无法为其他程序建立连接。请关闭后重新开启此项。',
  },
} satisfies Texts;
